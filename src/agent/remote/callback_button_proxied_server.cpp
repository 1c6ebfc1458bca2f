#include "agent/remote/callback_button_proxied_server.h"

#include <functional>

namespace harlen {

using namespace remote;

CallbackButtonProxiedServer::CallbackButtonProxiedServer(CallbackButton& button,
                                                         dato::rp::Server& server)
    : m_offer(server) {
    const auto offer = [&](const auto& name, auto function) {
        m_offer.function(name, std::bind_front(function, &button), &m_context.getCallDelegator());
    };
    offer(names::behavior, &CallbackButton::behavior);
    offer(names::submitDirect, &CallbackButton::submitDirect);
    offer(names::submitAccessKey, &CallbackButton::submitAccessKey);
    offer(names::submitFrontendSurvey, &CallbackButton::submitFrontendSurvey);
    offer(names::fetchRDF, &CallbackButton::fetchRDF);
    m_thread.start("callback-button", [this] { m_context.exec(); });
}

}  // namespace harlen
