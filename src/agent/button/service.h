#pragma once

#include "agent/button/callback_button_deployer.h"
#include "agent/button/callback_button_direct.h"
#include "agent/common/events.h"
#include "agent/remote/callback_button_proxied_server.h"
#include "runtime/worker.h"

namespace harlen {

// All that the service does for the callback button, which not every product has. Make it before
// the agent's session starts and the server's transport listens.
class CallbackButtonService {
public:
    // All of them have to outlive it.
    CallbackButtonService(HarlenClientLogicInterface& agent, HarlenClientEvents& events,
                          SessionClient& client, NLSContext& nls, dato::rp::Server& server)
        : m_deployer(agent, nls), m_button(agent, client, nls, server.transport()), m_shown(m_button, server) {
        // The session can't wait as long as the deployer may.
        events.eventConfigChanged.connect(&m_slots, [this](const wire::HarlenClientConfig& config) {
            m_deployments.perform([this, config] { m_deployer.follow(config); });
        });
    }

private:
    CallbackButtonDeployer m_deployer;
    CallbackButtonDirect m_button;
    CallbackButtonProxiedServer m_shown;
    Worker m_deployments{"cb-deploy"};
    signals::has_slots m_slots;  // last, as its slot uses the worker
};

}  // namespace harlen
