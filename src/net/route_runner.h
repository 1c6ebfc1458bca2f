#pragma once

#include <vector>

#include "net/appliance_connect_job.h"
#include "net/connection_result.h"
#include "net/proxy_config_db.h"
#include "net/proxy_gathering.h"

// What came of trying some routes.
struct RouteResults {
    ConnectionResult connection;  // has no socket after a ping
    size_t worked = 0;
    std::string host;                          // the last that it led to
    std::vector<ProxyCandidate> wantPassword;  // in the order in which they were gathered
    std::vector<net::ProxyServer> deadProxies;
};

constexpr size_t mostPings = 30;  // through proxies of one search, not counting those of scripts

// Tries routes until one works, and tells the store about each. To connect it takes one after
// another, but while a destination is silent also the next; pings go out side by side, and when
// they are on their way the proxy scripts are asked for more routes. Those that aren't trusted have
// their turn when the others have had some seconds, and last come proxies that were of no use.
RouteResults tryRoutes(const GatheredRoutes& gathered,
                       const std::vector<net::HostPortPair>& destinations,
                       const ApplianceConnectJob::Request& request, ProxyConfigDB& proxies,
                       const host::Wait& wait);
