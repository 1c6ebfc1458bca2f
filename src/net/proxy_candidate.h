#pragma once

#include <memory>
#include <string_view>
#include <tuple>

#include "security/credential.h"
#include "socket/proxy_server.h"

// A route to try: where to, through which proxy, and as whom.
struct ProxyCandidate {
    net::ProxyServer proxy;
    net::HostPortPair destination;
    std::shared_ptr<ICredential> credential;  // may be empty

    // For sets without repetition. Here host names differ in the case of their letters, and equal
    // credentials are different ones unless they are the same object.
    bool operator<(const ProxyCandidate& other) const {
        const auto key = [](const ProxyCandidate& route) {
            const net::HostPortPair& to = route.destination;
            return std::tuple(route.proxy, std::string_view(to.host()), to.port(),
                              route.credential.get());
        };
        return key(*this) < key(other);
    }
};
