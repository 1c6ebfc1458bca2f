#pragma once

#include "agent/common/process_interface.h"
#include "agent/common/settings.h"

namespace harlen {

// What the session with the appliance, the updater and the callback button ask of the agent's
// logic. Any thread may call; what the logic wants to hear it takes from HarlenClientEvents.
class HarlenClientLogicInterface {
public:
    virtual HarlenClientProcessInterface& processInterface() = 0;
    virtual HarlenClientSettings& settings() = 0;

protected:
    ~HarlenClientLogicInterface() = default;
};

}  // namespace harlen
