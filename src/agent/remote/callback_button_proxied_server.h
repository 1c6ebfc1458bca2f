#pragma once

#include "agent/common/callback_button.h"
#include "agent/remote/offer.h"
#include "runtime/call_threads.h"

namespace harlen {

// Lets the processes of the users use the service's callback button, each over a
// CallbackButtonProxied.
//
// The button waits for the appliance, so each call has a thread of its own. That is asked to stop
// when its caller doesn't wait for the result any more, and by the destructor.
class CallbackButtonProxiedServer {
public:
    // Both have to outlive it.
    CallbackButtonProxiedServer(CallbackButton& button, dato::rp::Server& server);

private:
    remote::Offer m_offer;
    CallThreads m_threads{"callback-button"};  // last
};

}  // namespace harlen
