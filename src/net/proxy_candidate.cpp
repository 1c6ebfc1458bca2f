#include "net/proxy_candidate.h"

#include <tuple>

bool ProxyCandidate::operator<(const ProxyCandidate& other) const {
    const auto rest = [](const ProxyCandidate& route) {
        return std::tuple(std::string_view(route.destination.host()), route.destination.port(),
                          route.credential);
    };
    if (proxy == other.proxy)
        return rest(*this) < rest(other);
    return proxy < other.proxy;
}
