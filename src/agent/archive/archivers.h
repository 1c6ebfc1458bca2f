#pragma once

#include "agent/archive/stable_archiver.h"
#include "wire/harlen_client_config.h"
#include "wire/harlen_client_deploy_time_info.h"

namespace harlen {

// What the agent reports of its machine. The keys also name the statistics that the appliance
// wants.
struct HarlenClientStableArchiver : StableArchiver<wire::HarlenClient> {
    HarlenClientStableArchiver();
};

// The configuration that the appliance sends.
struct HarlenClientConfigStableArchiver : StableArchiver<wire::HarlenClientConfig> {
    HarlenClientConfigStableArchiver();
};

// The wishes of the administrator, for the login.
struct HarlenClientDeployTimeInfoStableArchiver : StableArchiver<wire::HarlenClientDeployTimeInfo> {
    HarlenClientDeployTimeInfoStableArchiver();
};

}  // namespace harlen
