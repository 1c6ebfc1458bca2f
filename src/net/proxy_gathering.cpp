#include "net/proxy_gathering.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include "log/log.h"
#include "net/present_network.h"
#include "net/proxy_config.h"
#include "net/proxy_resolver.h"
#include "platform/environment.h"
#include "runtime/thread.h"
#include "socket/socket_watch.h"
#include "text/strings.h"

using net::HostPortPair;
using net::ProxyServer;
using net::Trust;

namespace {

using KnownRoutes = std::set<ProxyCandidate>;

// That scripts name in one search. Each dead one takes time from the direct way, and a script may
// be anybody's, so it has to leave the others their share.
constexpr size_t mostScriptRoutes = 10, leastShare = 3;

// Asks all who may know.
std::vector<net::ProxyConfig> readConfigs() {
    std::vector<net::ProxyConfig> configs;
    const auto add = [&](auto source) {
        // One that fails, as without a network, must not silence the others.
        try {
            std::ranges::move(source(), std::back_inserter(configs));
        } catch (const std::exception& error) {
            LOG(SOCK_PROXY, ERROR) << "Can't read proxy settings: " << error.what();
        }
    };
    const auto addOne = [&](auto source) { add([&] { return std::vector{source()}; }); };

    if (CEnvironment::IsElevated()) {
        TRACE(SOCK_PROXY, DBG1, "net::ProxyDetect::SystemProxyConfigServices");
        addOne(net::machineProxies);
        add(net::proxiesOfAllUsers);
    } else {
        TRACE(SOCK_PROXY, DBG1, "net::ProxyDetect::UserProxyConfigServices");
        addOne(net::userProxies);
        add(net::desktopProxies);
        add(net::firefoxProxies);
        addOne([] {
            net::ProxyConfig machines = net::machineProxies();
            machines.autoDetect = false;  // that is the user's choice
            return machines;
        });
    }
    LOG(SOCK_PROXY, DBG1) << "Configured proxies found: " << configs.size();
    if (CEnvironmentUser::IsUserLoggedIn()) {
        TRACE(SOCK_PROXY, DBG1, "net::ProxyDetect::InteractiveProxyConfigServices");
        addOne(net::defaultConnectionProxies);
    }
    add(net::mdnsProxies);  // last, as anybody may announce one and ask for a password
    return configs;
}

bool isBypassed(const std::string& bypassList, const HostPortPair& destination) {
    const std::string host = toLower(destination.host());
    return std::ranges::any_of(splitAny(bypassList, ";"), [&](const std::string& entry) {
        return wildcardMatch(toLower(entry), host);
    });
}

// What the scripts' thread works on. It keeps that alive when nobody waits for it any more.
struct ScriptRun {
    std::vector<HostPortPair> destinations;
    std::vector<ProxyScript> scripts;
    KnownRoutes known;
    size_t share = 0;  // of the present script: routes that it may still name
    host::AbortFlag abort = false;
    std::mutex mutex;
    std::function<void(const ProxyCandidate&)> onFound;  // none when nobody waits any more

    void run() {
        constexpr std::chrono::seconds patience(20);  // to fetch one, with all redirections
        net::ProxyResolver resolver(abort);
        // A gateway is asked for its address once more after a second.
        const std::string network = presentNetwork(std::chrono::seconds(2));
        size_t left = mostScriptRoutes, waiting = scripts.size();
        for (const auto& [url, mayLogOn, trust] : scripts) {
            const SocketWatch watch({patience, &abort});
            const size_t own = std::max(left / waiting--, leastShare);
            share = own;
            LOG(SOCK_PROXY, DBG1) << "Attempting proxy url: " << net::withoutUser(url);
            resolver.SetPacURL(url, mayLogOn);
            // One that can't tell a destination's proxies isn't asked for the others.
            std::ranges::all_of(destinations, [&](const HostPortPair& destination) {
                LOG(SOCK_PROXY, DBG1) << "Looking up proxies for " << destination.ToString();
                const ProxyCandidate route{{}, destination, {}, trust, network};
                return ask(resolver, url, route, "https") && ask(resolver, url, route, "http");
            });
            left -= std::min(left, own - share);
        }
    }

    // For the routes of that kind.
    bool ask(net::ProxyResolver& resolver, const std::string& url, ProxyCandidate route,
             const std::string& scheme) {
        const HostPortPair& destination = route.destination;
        const auto proxies = abort ? std::nullopt : resolver.GetProxyForURL(scheme, destination);
        if (!proxies) {
            LOG(SOCK_PROXY, DBG1) << "Unable to resolve proxies for " << destination.ToString()
                                  << " via " << net::withoutUser(url) << " for " << toUpper(scheme);
            return false;
        }
        if (!resolver.isGenuine())
            route.trust = std::min(route.trust, Trust::Here);
        if (route.trust == Trust::Here && !isPresentNetwork(route.network))
            route.trust = Trust::Elsewhere;  // and the script may be of either
        for (const ProxyServer& proxy : *proxies) {
            route.proxy = proxy;
            const auto old = known.find(route);
            if (old != known.end() && (old->isTrusted() || !route.isTrusted()))
                continue;
            if (share == 0) {
                LOG(SOCK_PROXY, WARNING) << "Ignoring further proxies of that script";
                return false;
            }
            --share;
            known.erase(route);
            known.insert(route);
            const std::lock_guard lock(mutex);
            if (onFound)
                onFound(route);
        }
        return true;
    }

    void cancel() {
        abort = true;
        const std::lock_guard lock(mutex);
        onFound = nullptr;
    }
};

void addRoutes(const std::vector<net::ProxyConfig>& configs,
               const std::vector<HostPortPair>& destinations, GatheredRoutes& gathered) {
    std::vector<std::pair<ProxyServer, Trust>> proxies;
    std::map<std::string, std::string> bypassLists;  // by the proxy's URI
    for (const net::ProxyConfig& config : configs) {
        if (config.autoDetect) {
            LOG(SOCK_PROXY, DBG3) << "Found auto-configure proxy";
            gathered.autoDetect = true;
        }
        if (!config.pacUrl.empty()) {
            LOG(SOCK_PROXY, DBG3) << "Found PAC URL " << net::withoutUser(config.pacUrl);
            auto known = std::ranges::find(gathered.pacUrls, config.pacUrl, &ProxyScript::url);
            if (known == gathered.pacUrls.end())
                known = gathered.pacUrls.insert(known, {config.pacUrl, false, Trust::None});
            known->mayLogOn |= config.isAdministrators;
            known->trust = std::max(known->trust, config.trustInScript);
        }
        const net::SchemeProxies& own = config.proxies;
        for (const ProxyServer& proxy : {own.single, own.http, own.https, own.ftp, own.socks}) {
            if (proxy.scheme == ProxyServer::Invalid)
                continue;
            proxies.emplace_back(proxy, config.trust);
            if (!config.bypassList.empty())
                bypassLists[proxy.ToURI()] = config.bypassList;
        }
    }
    proxies.push_back({{ProxyServer::Direct, {}}, Trust::Always});

    for (const HostPortPair& destination : destinations) {
        for (const auto& [proxy, trust] : proxies) {
            const auto bypassList = bypassLists.find(proxy.ToURI());
            if (bypassList != bypassLists.end() && isBypassed(bypassList->second, destination)) {
                LOG(SOCK_PROXY, DBG2) << "Bypassing proxy server [" << proxy.ToURI()
                                      << "] for host [" << destination.ToString() << "]";
                continue;
            }
            gathered.routes.push_back({proxy, destination, {}, trust});
        }
    }
    std::ranges::stable_partition(gathered.routes, &ProxyCandidate::isTrusted);
    KnownRoutes known;
    std::erase_if(gathered.routes, [&](const auto& route) { return !known.insert(route).second; });
}

}  // namespace

void GetProxyConfig(const std::vector<HostPortPair>& destinations, GatheredRoutes& gathered) {
    TRACE(SOCK_PROXY, DBG3, "`anonymous-namespace'::GetProxyConfig");
    addRoutes(readConfigs(), destinations, gathered);
}

void GetMachineProxyConfig(const std::vector<HostPortPair>& destinations,
                           GatheredRoutes& gathered) {
    addRoutes({net::machineProxies()}, destinations, gathered);
}

void resolveProxyScripts(const std::vector<HostPortPair>& destinations,
                         const GatheredRoutes& gathered, const host::Wait& wait,
                         const std::function<void(const ProxyCandidate&)>& onFound) {
    const auto run = std::make_shared<ScriptRun>();
    run->destinations = destinations;
    run->scripts = gathered.pacUrls;
    run->known = {gathered.routes.begin(), gathered.routes.end()};
    run->onFound = onFound;
    // That of the network, unless an administrator has named another. What some user has entered
    // must not keep the machine from it.
    const auto isTrusted = [](const ProxyScript& script) { return script.trust != Trust::None; };
    if (gathered.autoDetect && std::ranges::none_of(run->scripts, isTrusted)) {
        run->scripts.insert(run->scripts.begin(), {"", false, Trust::Here});
        // Any neighbour may answer to a name without a domain.
        run->scripts.push_back({"http://wpad/wpad.dat", false, Trust::None});
    }
    if (run->scripts.empty())
        return;

    CThread thread;
    thread.start("pac_thread", [run] { run->run(); });
    if (thread.wait(wait))
        return;
    run->cancel();
    constexpr std::chrono::milliseconds patience(500);  // only looking up a name takes longer
    if (!thread.wait({patience}))
        thread.abandon();
}
