#include "net/route_runner.h"

#include <algorithm>
#include <optional>

#include "net/threaded_connector.h"
#include "socket/failing_peers.h"

using namespace std::chrono_literals;

namespace {

constexpr auto scriptTimeout = 60s;
constexpr int firstSocketError = 10000;

}  // namespace

RouteResults tryRoutes(const GatheredRoutes& gathered,
                       const std::vector<net::HostPortPair>& destinations,
                       const ApplianceConnectJob::Request& request, ProxyConfigDB& proxies,
                       const host::Wait& wait) {
    RouteResults results;
    net::ThreadedConnector connector;
    const auto nameOf = [](const ProxyCandidate& route) { return route.proxy.ToURI(); };
    const auto add = [&, failing = net::failingPeers()](ProxyCandidate route) {
        const size_t rank = failing.contains(nameOf(route)) ? 2 : route.isTrusted() ? 0 : 1;
        route.known = proxies.known();
        LOG(NONE, DBG3) << "Using Proxy Connect Job";
        connector.addJob(std::make_shared<ApplianceConnectJob>(std::move(route), request), rank);
    };
    std::vector<ProxyCandidate> routes = gathered.routes;
    net::putFailingLast(routes, nameOf);

    std::optional<ApplianceConnectJob::Trouble> trouble;
    const auto onResult = [&](net::ConnectJob& connectJob, int result) {
        auto& job = static_cast<ApplianceConnectJob&>(connectJob);
        const ProxyCandidate& route = job.route();
        LOG(SOCK_PROXY, NOTICE) << "Result for " << route.destination.ToString() << " via "
                                << route.proxy.ToURI() << " was " << result;
        if (result == net::Connected) {
            ++results.worked;
            results.host = route.destination.ToString();
            results.connection.socket = job.takeSocket();
            connector.shutdown();
        } else if (result == net::AuthRequired) {
            results.wantPassword.push_back(route);
        } else if (result == net::SlowDown) {
            results.connection.isBusy = true;
        } else if (result == net::WrongDate) {
            results.connection.isDateWrong = true;
        }
        if (result != net::Connected && !job.trouble().reason.empty() &&
            (!trouble || job.trouble().progress > trouble->progress)) {
            trouble = job.trouble();
            results.connection.trouble = trouble->reason;
        }
        if (result >= firstSocketError && route.proxy.scheme != net::ProxyServer::Direct)
            results.deadProxies.push_back(route.proxy);
        proxies.recordResult(route, result);
    };

    if (request.purpose != ApplianceConnectJob::Ping) {
        std::ranges::for_each(routes, add);
        connector.run({.all = wait, .eachJob = 35s, .threads = destinations.size(), .lead = 2s},
                      onResult);
        return results;
    }

    size_t proxied = 0;
    std::vector<ProxyCandidate> fromElsewhere;  // last, unless this network's script names them
    for (const ProxyCandidate& route : routes) {
        if (route.trust == net::Trust::Elsewhere)
            fromElsewhere.push_back(route);
        else if (route.proxy.scheme == net::ProxyServer::Direct || ++proxied <= mostPings)
            add(route);
    }
    const auto addNamed = [&](const ProxyCandidate& route) {
        std::erase(fromElsewhere, route);
        add(route);
    };
    bool areScriptsAsked = false;
    connector.run({.all = wait, .eachJob = 60s, .threads = 10, .patience = 0ms}, onResult,
                  [&](const host::AbortFlag& abort) {
                      if (std::exchange(areScriptsAsked, true))
                          return;
                      resolveProxyScripts(destinations, gathered, {scriptTimeout, &abort},
                                          addNamed);
                      std::ranges::for_each(fromElsewhere, add);
                  });
    // Those that scripts have named aren't among the gathered ones, and come last.
    std::ranges::stable_sort(results.wantPassword, {}, [&](const ProxyCandidate& route) {
        return std::ranges::find(gathered.routes, route) - gathered.routes.begin();
    });
    return results;
}
