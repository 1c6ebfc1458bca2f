#pragma once

#include <memory>
#include <string_view>
#include <tuple>

#include "net/known_proxies.h"
#include "socket/proxy_server.h"

// A route to try: where to, and through which proxy.
struct ProxyCandidate {
    net::ProxyServer proxy;
    net::HostPortPair destination;
    std::shared_ptr<net::KnownProxies> known = {};  // for logging on; set when it is tried
    net::Trust trust = net::Trust::None;
    std::string network = {};  // in which a script has named the proxy, if one has

    bool isTrusted() const { return trust >= net::Trust::Here; }

    // To find the same route again. Here host names differ in the case of their letters.
    bool operator<(const ProxyCandidate& other) const {
        const auto key = [](const ProxyCandidate& route) {
            const net::HostPortPair& to = route.destination;
            return std::tuple(route.proxy, std::string_view(to.host()), to.port());
        };
        return key(*this) < key(other);
    }
    bool operator==(const ProxyCandidate& other) const { return !(*this < other || other < *this); }
};
