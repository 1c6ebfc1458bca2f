#pragma once

#include "agent/archive/stable_archiver.h"
#include "wire/harlen_client_deploy_time_info.h"

namespace harlen {

// The wishes of the administrator, for the login.
struct HarlenClientDeployTimeInfoStableArchiver : StableArchiver<wire::HarlenClientDeployTimeInfo> {
    HarlenClientDeployTimeInfoStableArchiver();
};

}  // namespace harlen
