#pragma once

#include "agent/common/logic_interface.h"
#include "agent/update/updater_client.h"

namespace harlen {

// Prepares the agent for its upgrade, and leaves that to the manager of a drone.
class HarlenClientAutoUpdaterClient : public CAutoUpdaterClient {
public:
    explicit HarlenClientAutoUpdaterClient(HarlenClientLogicInterface& logic);

    void executeUpdateFile(const FennorVersion& version, Installer& installer) override;
    void terminateProcess() override;

private:
    void prepareToExecuteUpdateFile(const FennorVersion& version);

    HarlenClientLogicInterface& m_logic;
};

}  // namespace harlen
