#pragma once

#include "agent/common/callback_button.h"
#include "agent/remote/offer.h"
#include "runtime/context.h"
#include "runtime/thread.h"

namespace harlen {

// Lets the processes of the users use the service's callback button, each over a
// CallbackButtonProxied.
//
// The button is called on a thread of its own, once at a time, as it waits for the appliance. The
// destructor asks that thread to stop.
class CallbackButtonProxiedServer {
public:
    // Both have to outlive it.
    CallbackButtonProxiedServer(CallbackButton& button, dato::rp::Server& server);

private:
    ev::RunnableContext m_context;
    remote::Offer m_offer;
    CThread m_thread;  // last
};

}  // namespace harlen
