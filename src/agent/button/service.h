#pragma once

#include "agent/button/callback_button_deployer.h"
#include "agent/button/callback_button_direct.h"
#include "agent/remote/callback_button_proxied_server.h"

namespace harlen {

// All that the service does for the callback button, which not every product has. Make it before
// the agent's session starts and the server's transport listens.
class CallbackButtonService {
public:
    // All of them have to outlive it.
    CallbackButtonService(HarlenClientLogicInterface& agent, HarlenClientEvents& events,
                          SessionClient& client, NLSContext& nls, dato::rp::Server& server)
        : m_deployer(agent, events, nls), m_button(agent, client, nls), m_shown(m_button, server) {}

private:
    CallbackButtonDeployer m_deployer;
    CallbackButtonDirect m_button;
    CallbackButtonProxiedServer m_shown;
};

}  // namespace harlen
