#pragma once

#include <functional>
#include <string>
#include <vector>

#include "host/wait.h"
#include "net/proxy_candidate.h"

// Where a script is that tells the proxies of an URL.
struct ProxyScript {
    std::string url;
    bool mayLogOn = false;                  // see net::ProxyResolver
    net::Trust trust = net::Trust::Always;  // in the proxies that it names, at most

    bool operator==(const ProxyScript&) const = default;
};

// Routes to some destinations, as the proxy settings of this machine and its users have them.
struct GatheredRoutes {
    std::vector<ProxyCandidate> routes = {};  // none twice, trusted ones first
    std::vector<ProxyScript> pacUrls = {};    // scripts that know more
    bool autoDetect = false;                  // the network is to be asked for a script
};

// Adds to what is there already.
void GetProxyConfig(const std::vector<net::HostPortPair>& destinations, GatheredRoutes& gathered);
// The same from the settings of the machine alone, which its users don't see.
void GetMachineProxyConfig(const std::vector<net::HostPortPair>& destinations,
                           GatheredRoutes& gathered);

// Runs the scripts, one after another, and hands over each route that `gathered` doesn't have as
// soon as it is known. Returns when the wait is over or nothing more will come.
void resolveProxyScripts(const std::vector<net::HostPortPair>& destinations,
                         const GatheredRoutes& gathered, const host::Wait& wait,
                         const std::function<void(const ProxyCandidate&)>& onFound);
