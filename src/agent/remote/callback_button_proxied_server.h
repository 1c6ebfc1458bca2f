#pragma once

#include "agent/common/callback_button.h"
#include "agent/remote/offer.h"

namespace harlen {

// Lets the processes of the users use the service's callback button, each over a
// CallbackButtonProxied.
class CallbackButtonProxiedServer {
public:
    // Both have to outlive it.
    CallbackButtonProxiedServer(CallbackButton& button, dato::rp::Server& server);

private:
    remote::Offer m_offer;
};

}  // namespace harlen
