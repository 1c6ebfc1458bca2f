#include "agent/button/service.h"

#include <cstdlib>

namespace harlen {

CallbackButtonService::CallbackButtonService(HarlenClientLogicInterface& agent,
                                             HarlenClientEvents& events, SessionClient& client,
                                             NLSContext& nls, dato::rp::Server& server)
    : m_deployer(agent, nls),
      m_button(agent, client, nls, server.transport()),
      m_shown(m_button, server),
      m_nextTry(agent.processInterface().eventContext().createTimer()) {
    const CallDelegator& delegator = agent.processInterface().eventContext().getCallDelegator();
    events.eventConfigChanged.connect(
        &m_slots,
        [this](const wire::HarlenClientConfig& config) {
            m_wanted = config;
            deploy();
        },
        delegator, signals::Delivery::AlwaysQueued);
    events.eventConnectionState.connect(
        &m_slots,
        [this](HarlenClientState state) {
            if (state != HarlenClientState::Connected)
                m_wanted.reset();
        },
        delegator, signals::Delivery::AlwaysQueued);
    m_nextTry->setSingleShot(true);
    m_nextTry->eventFired.connect(&m_slots, [this] { deploy(); });
}

void CallbackButtonService::deploy() {
    if (!m_wanted)
        return;
    m_deployments.perform([this, config = *m_wanted] {
        // All agents hear of a new profile at once, and the appliance may not bear that.
        if (!m_deployer.follow(config))
            m_nextTry->restart((300 + std::rand() % 600) * 1000);
    });
}

}  // namespace harlen
