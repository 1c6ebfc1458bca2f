#pragma once

#include "agent/remote/offer.h"

// Shows the agent to the processes of the users, each of which has a HarlenClientProxied.
//
// Make it before the transport listens, or they find only half of it.
class HarlenClientProxiedServer {
public:
    HarlenClientProxiedServer(HarlenClient& agent, dato::rp::Server& server);

    // Asks them to end. Called on the server's own thread it is on its way when it returns.
    dato::rp::Notify<> eventFarewell;

private:
    harlen::remote::Offer m_offer;
};
