#pragma once

#include <memory>
#include <optional>

#include "agent/button/callback_button_deployer.h"
#include "agent/button/callback_button_direct.h"
#include "agent/common/events.h"
#include "agent/remote/callback_button_proxied_server.h"
#include "runtime/timer.h"
#include "runtime/worker.h"

namespace harlen {

// All that the service does for the callback button, which not every product has. Make it before
// the agent's session starts and the server's transport listens.
class CallbackButtonService {
public:
    // All of them have to outlive it.
    CallbackButtonService(HarlenClientLogicInterface& agent, HarlenClientEvents& events,
                          SessionClient& client, NLSContext& nls, dato::rp::Server& server);

private:
    void deploy();

    CallbackButtonDeployer m_deployer;
    CallbackButtonDirect m_button;
    CallbackButtonProxiedServer m_shown;
    std::optional<wire::HarlenClientConfig> m_wanted;  // by the appliance that is connected
    const std::unique_ptr<ev::Timer> m_nextTry;
    Worker m_deployments{"cb-deploy"};  // as the deployer may wait for long
    signals::has_slots m_slots;         // last, as its slots use the worker
};

}  // namespace harlen
