#include "wire/classes.h"

#include "wire/harlen_client_config.h"
#include "wire/harlen_client_deploy_time_info.h"
#include "wire/spawn_session_details.h"

void wire::registerClasses() {
    dato::mo::registerClasses<HarlenClient, HarlenClientConfig, HarlenClientDeployTimeInfo,
                              SpawnHarlenClientSupportSessionDetails>();
}
