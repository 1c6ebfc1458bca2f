#pragma once

#include <string>
#include <vector>

#include "agent/common/process_interface.h"
#include "agent/common/settings.h"

namespace harlen {

// What the session with the appliance, the updater and the callback button ask of the agent's
// logic. Any thread may call; what the logic wants to hear it takes from HarlenClientEvents.
class HarlenClientLogicInterface {
public:
    virtual HarlenClientProcessInterface& processInterface() = 0;
    virtual HarlenClientSettings& settings() = 0;

    // The cluster's appliances in the order in which to try them, as "host:port". Empty without a
    // cluster.
    virtual std::vector<std::string> getClusterNodesAddresses() const = 0;

    // Whether the appliance has too many agents, so that this one should go to another.
    virtual bool isConnectionThresholdExceeded() const = 0;

protected:
    ~HarlenClientLogicInterface() = default;
};

}  // namespace harlen
