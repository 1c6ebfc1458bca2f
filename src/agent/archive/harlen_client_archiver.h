#pragma once

#include "agent/archive/stable_archiver.h"
#include "wire/harlen_client.h"

namespace harlen {

// What the agent reports of its machine. The keys also name the statistics that the appliance
// wants.
struct HarlenClientStableArchiver : StableArchiver<wire::HarlenClient> {
    HarlenClientStableArchiver();
};

}  // namespace harlen
