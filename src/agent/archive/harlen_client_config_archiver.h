#pragma once

#include "agent/archive/stable_archiver.h"
#include "wire/harlen_client_config.h"

namespace harlen {

// The configuration that the appliance sends.
struct HarlenClientConfigStableArchiver : StableArchiver<wire::HarlenClientConfig> {
    HarlenClientConfigStableArchiver();
};

}  // namespace harlen
