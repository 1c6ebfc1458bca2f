#include "agent/remote/callback_button_proxied_server.h"

#include <functional>

namespace harlen {

using namespace remote;

CallbackButtonProxiedServer::CallbackButtonProxiedServer(CallbackButton& button,
                                                         dato::rp::Server& server)
    : m_offer(server) {
    m_offer.function(names::behavior, std::bind_front(&CallbackButton::behavior, &button));
    m_offer.function(names::submitDirect, std::bind_front(&CallbackButton::submitDirect, &button));
    m_offer.function(names::submitAccessKey,
                     std::bind_front(&CallbackButton::submitAccessKey, &button));
    m_offer.function(names::submitFrontendSurvey,
                     std::bind_front(&CallbackButton::submitFrontendSurvey, &button));
    m_offer.function(names::fetchRDF, std::bind_front(&CallbackButton::fetchRDF, &button));
}

}  // namespace harlen
