#pragma once

#include <string>
#include <vector>

#include "host/wait.h"
#include "net/proxy_candidate.h"

// Routes to some destinations, as the proxy settings of this machine and its users have them.
struct GatheredRoutes {
    std::vector<ProxyCandidate> routes = {};  // none twice
    std::vector<std::string> pacUrls = {};    // scripts that know more
    bool autoDetect = false;                  // the network is to be asked for a script
};

// Adds to what is there already.
void GetProxyConfig(const std::vector<net::HostPortPair>& destinations, GatheredRoutes& gathered);

// Runs the scripts and returns the routes that `gathered` doesn't have. None when they take longer
// than the wait allows.
std::vector<ProxyCandidate> resolveProxyScripts(const std::vector<net::HostPortPair>& destinations,
                                                const GatheredRoutes& gathered, host::Wait wait);
