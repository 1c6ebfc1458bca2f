#pragma once

#include "agent/remote/mirror.h"
#include "net/proxy_gui.h"

// Answers the service's ProxiedProxyGUIClient for the user of this session. While nobody can be
// there to answer, because the session is idle or locked, it leaves that to others.
//
// The prompt blocks the thread of the client's context. Events may run meanwhile, and may destroy
// this object, the client and its transport.
class ProxiedProxyGUIServer {
public:
    // Throws what a Mirror throws, dato::rp::NoSuchPublish when the service never asks.
    ProxiedProxyGUIServer(dato::rp::Client& client, ProxyGUI& gui);

private:
    harlen::remote::Mirror m_mirror;
};
