#include "wire/deployment.h"

#include "config/ini_file_config_db.h"
#include "config/registry_config_db.h"
#include "config/site_settings.h"
#include "platform/environment.h"

namespace {

constexpr std::string_view discoveryId = "vc-discovery-id";

CRegistryConfigDB appliance(CRegistryConfigDB::Access access) {
    return {host::Hive::LocalMachine, "Software\\Kestrim\\" + getSiteSetting("WWWHOST"), access};
}

}  // namespace

bool isServiceInstall() {
    CINIFileConfigDB settings(installationSettingsFile(), "", false);
    return CEnvironment::IsElevated() && settings.getInt("is_service") == 1;
}

std::string readRegistryDiscoveryId() {
    return appliance(CRegistryConfigDB::ReadOnly).getValue(discoveryId);
}

bool writeRegistryDiscoveryId(const std::string& id) {
    return appliance(CRegistryConfigDB::Writable).setValue(discoveryId, id);
}
