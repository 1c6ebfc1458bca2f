#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "host/wait.h"
#include "net/proxy_candidate.h"
#include "socket/tcp_socket.h"
#include "socket/unverified_download.h"

namespace net {

// A TCP connection that leads to a route's destination.
struct Tunnel {
    std::unique_ptr<CTCPSocket> socket;  // its target is the destination; null when it failed
    int error = 0;                       // of the socket; 0: it was something else
    bool authRequired = false;           // the proxy wants to know who we are
    unsigned refusal = 0;                // with this HTTP status it lets nobody through
    AskProxy askProxy = {};              // for other addresses behind it, if it is one for HTTP
};

// One for each kind of proxy. Each step that can block has the whole limit for itself, and once the
// flag is set they return within a quarter second.
Tunnel connectDirectly(const ProxyCandidate& route, const host::Wait& wait);
// SOCKS 4. Names without an IPv4 address here are left to the proxy (SOCKS 4a).
Tunnel connectThroughSocks(const ProxyCandidate& route, const host::Wait& wait);
// CONNECT. Logs on when the proxy asks for it.
Tunnel connectThroughHttp(const ProxyCandidate& route, const host::Wait& wait);

// What all of them begin with: a connection to the first server on the way. The log gets what is
// thrown, between the two texts.
Tunnel connectTo(const HostPortPair& server, const host::Wait& wait, std::string_view before,
                 std::string_view after = {});

}  // namespace net
