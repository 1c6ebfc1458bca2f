/*
 * Finds a way to the appliance, directly or through a proxy, and remembers what worked.
 * connectPrivateAllowAutoProxy() decides when to search for proxies and calls connectPrivate(),
 * which gathers routes, tries them and asks the user for proxy passwords; proxyDetectPrivate()
 * does the same with pings. ProxySearches tells how the last search went, m_known holds the
 * passwords, and m_lastNode, guarded by m_mutex, is the node of the last upgrade. Through
 * judgeConnection() a caller reports whether a connection was of use, which can lead to a new
 * search.
 */
#include "net/connection_factory.h"

#include <algorithm>

#include "host/aside.h"
#include "log/log.h"
#include "net/route_runner.h"
#include "platform/environment.h"
#include "runtime/thread.h"
#include "security/username_password_credential.h"
#include "socket/address.h"
#include "socket/failing_peers.h"
#include "socket/socket_watch.h"
#include "text/escaped_text.h"
#include "text/utf.h"

using namespace std::chrono_literals;
using net::HostPortPair;

namespace {

std::optional<ManualProxyInfo> firstOf(const std::vector<ProxyConfigEntry>& entries) {
    if (entries.empty())
        return {};
    ManualProxyInfo info{entries[0].proxy, {}, {}};
    if (const auto credential = toUsernamePasswordCredential(entries[0].credential)) {
        info.username = toUtf8(credential->getUsername());
        const SecureBuffer::ClearTextScope password(credential->getPassword());
        info.password = toUtf8(password.wideText());
    }
    return info;
}

std::shared_ptr<ICredential> credentialOf(const ManualProxyInfo& info) {
    // Works on a copy, so info stays as it is whatever happens to the buffer. A name without a
    // password gives no credential.
    std::string password = info.password;
    return password.empty()
               ? nullptr
               : net::makeProxyCredential(info.username, password.data(), password.size());
}

bool hasUnfailingAddress(const std::string& host) {
    // The lookup can outlast this call, so it holds its own copy of the host.
    auto lookup = host::callAside(
        [host] { return net::AddressList::lookup(host, net::AddressList::defaultFamily()); });
    // Empty after 5 seconds or when the thread is to stop, which counts as having no address.
    const auto found = host::answerOf(lookup, host::Wait{5s, &AThread::current().stopFlag()});
    const auto failing = net::failingPeers();
    return found && std::ranges::any_of(found->addresses, [&](const net::SocketAddress& address) {
               return !failing.contains(addressToString(address));
           });
}

}  // namespace

// m_known is read from *m_store, so m_store must be declared before it.
CConnectionFactory::CConnectionFactory(AConfigDB& configStore, const std::string& name,
                                       ProxyGUI* gui, char protectionLevel)
    : m_name(name),
      m_store(configStore.openSection(name)),
      m_gui(gui),
      m_protectionLevel(protectionLevel),
      m_known(ProxyConfigDB::knownProxiesOf(*m_store, protectionLevel)) {}

ConnectionResult CConnectionFactory::connectApp(const Hosts& hosts, const std::string& protocol,
                                                const ConnectionSettings& settings) {
    TRACE(NONE, DBG1, "CConnectionFactory::connectApp");
    return connectPrivateAllowAutoProxy(hosts, {ApplianceConnectJob::Upgrade, true, protocol},
                                        settings.timeout, true);
}

std::unique_ptr<CTCPSocket> CConnectionFactory::connectHTTP(const Hosts& hosts, bool useTLS,
                                                            int timeoutSeconds, bool mayAsk) {
    TRACE(NONE, DBG1, "CConnectionFactory::connectHTTP");
    return connectPrivateAllowAutoProxy(hosts, {ApplianceConnectJob::Plain, useTLS}, timeoutSeconds,
                                        mayAsk)
        .socket;
}

std::string CConnectionFactory::missing() {
    const auto proxy = m_known->withoutPassword();
    return proxy ? net::passwordWanted(*proxy) : "";
}

ConnectionResult CConnectionFactory::connectPrivateAllowAutoProxy(
    const Hosts& hosts, const ApplianceConnectJob::Request& request, int timeoutSeconds,
    bool mayAsk) {
    TRACE(SOCK_PROXY, DBG1, "CConnectionFactory::connectPrivateAllowAutoProxy");
    // Each call has the whole timeout again.
    const auto connect = [&] {
        return connectPrivate(hosts, request, {std::chrono::seconds(timeoutSeconds)}, mayAsk);
    };
    if (!m_allowAutoProxy)
        return connect().connection;

    ProxySearches searches = searchesFor(hosts);
    // Kept for the failure path below, by which time the search has been made.
    const bool isFirstTime = searches.isFirst();
    if (isFirstTime) {
        LOG(SOCK_PROXY, DBG1) << "1 detecting proxy because it's never been done for ["
                              << escapedVectorToText(hosts) << "] [0]";
        RouteResults found = detectHere(hosts, timeoutSeconds, mayAsk);
        const auto hasOthers = [&](const HostPortPair& destination) {
            return !proxies().Get(destination, ProxyConfigDB::Detected).empty();
        };
        if (found.worked == 0)
            LOG(SOCK_PROXY, DBG1) << "2 proxy detect failed";
        // Goes on without a successful ping if a detected proxy is on record for one of the
        // destinations.
        if (found.worked == 0 && std::ranges::none_of(destinationsOf(hosts), hasOthers))
            return std::move(found.connection);
    } else if (isBetterWayWanted(hosts, searches)) {
        LOG(SOCK_PROXY, DBG1) << "1 detecting proxy because nobody trusted has named the last one";
        searches.begun();
        // The result isn't looked at, as connect() comes next whatever it was.
        detectHere(hosts, timeoutSeconds, mayAsk);
    }
    RouteResults results = connect();
    if (results.worked > 0)
        return std::move(results.connection);
    LOG(SOCK_PROXY, DBG1) << "3 connect failed";
    // A stopped thread or a used-up limit leaves no room for another search.
    if (AThread::current().isStopRequested() || SocketWatch::over())
        return std::move(results.connection);
    // The search has just been made, so it isn't repeated now; forget() drops its record.
    if (isFirstTime) {
        searches.forget();
        return std::move(results.connection);
    }
    // Tells whether a proxy that last worked is among those found dead this time.
    const auto isDead = [&](const net::ProxyServer& last) {
        return std::ranges::count(results.deadProxies, last) > 0;
    };
    // A busy one has been reached, so there is a way.
    if (results.connection.isBusy ||
        !searches.isAnotherDue(std::ranges::any_of(lastProxies(hosts), isDead)))
        return std::move(results.connection);
    searches.begun();
    RouteResults found = detectHere(hosts, timeoutSeconds, mayAsk);
    // A ping leaves no socket, so the real request has to be made over the way that was found.
    if (found.worked > 0)
        return connect().connection;
    LOG(SOCK_PROXY, DBG1) << "5 proxy detect failed";
    return std::move(found.connection);
}

bool CConnectionFactory::isBetterWayWanted(const Hosts& hosts, ProxySearches& searches) {
    // In a new network a short try of the prescribed ways comes first, and the full search follows
    // if that fails. This is for hosts whose last search was in vain or whose proxies were found
    // rather than entered, as these may belong to the old network.
    if ((searches.wasLastInVain() || hasFoundProxies(hosts)) && searches.isNetworkNew())
        return !findPrescribedWay(hosts);
    const auto isTrusted = [this](const auto& last) { return m_known->isTrusted(last); };
    // Without a last proxy all_of() is true, so no search is wanted.
    return searches.isLastOld() && !std::ranges::all_of(lastProxies(hosts), isTrusted);
}

bool CConnectionFactory::hasFoundProxies(const Hosts& hosts) {
    const auto isEntered = [this](const net::ProxyServer& proxy) {
        // Proxies entered by hand are stored under an empty destination.
        const auto entered = proxies().Get({}, ProxyConfigDB::GlobalManual);
        return std::ranges::count(entered, proxy, &ProxyConfigEntry::proxy) > 0;
    };
    const auto isFound = [&](const ProxyCandidate& route) {
        return route.proxy.scheme != net::ProxyServer::Direct && route.trust != net::Trust::None &&
               !isEntered(route.proxy);
    };
    return std::ranges::any_of(proxies().buildCandidates(destinationsOf(hosts)), isFound);
}

std::vector<net::ProxyServer> CConnectionFactory::lastProxies(const Hosts& hosts) {
    std::vector<net::ProxyServer> last;
    for (const HostPortPair& destination : destinationsOf(hosts)) {
        // Keeps the order of the destinations; judgeConnection() goes by the first entry.
        for (const ProxyConfigEntry& entry : proxies().Get(destination, ProxyConfigDB::LastGood))
            last.push_back(entry.proxy);
    }
    return last;
}

RouteResults CConnectionFactory::connectPrivate(const Hosts& hosts,
                                                const ApplianceConnectJob::Request& request,
                                                const host::Wait& wait, bool mayAsk) {
    TRACE(SOCK_PROXY, DBG1, "CConnectionFactory::connectPrivate");
    std::vector<HostPortPair> destinations = destinationsOf(hosts);
    const bool isPing = request.purpose == ApplianceConnectJob::Ping;
    // The caller's own requests may also go to the node that took the last upgrade; it is added
    // behind the given hosts.
    if (request.purpose == ApplianceConnectJob::Plain) {
        const std::lock_guard lock(m_mutex);
        if (m_lastNode && std::ranges::count(destinations, *m_lastNode) == 0)
            destinations.push_back(*m_lastNode);
    }
    ProxyConfigDB store = proxies();
    // A ping takes the proven routes and what GetProxyConfig() adds, another request the store's
    // candidates.
    GatheredRoutes gathered{.routes = isPing ? store.provenRoutes(destinations)
                                             : store.buildCandidates(destinations)};
    if (isPing)
        GetProxyConfig(destinations, gathered);

    ProxySearches searches = searchesFor(hosts);
    RouteResults results;
    try {
        results = tryRoutes(gathered, destinations, request, store, wait);
        // Asks for one proxy a round. With routes for A, B and A waiting, A comes first: both its
        // routes are tried again, and B's is put behind those that still want a password. If A's
        // password was wrong, A is in front again and uses up the next prompt; if the prompt is
        // cancelled, A's routes are dropped and B has its turn, as long as prompts are left.
        for (int prompts = 0; isPromptDue(results, prompts, isPing, mayAsk); ++prompts) {
            // A copy, since the list it comes from is emptied just below.
            const net::ProxyServer proxy = results.wantPassword.front().proxy;
            std::vector<ProxyCandidate> own, others;
            for (ProxyCandidate& route : std::exchange(results.wantPassword, {}))
                (route.proxy == proxy ? own : others).push_back(std::move(route));
            if (const auto credential = askForCredential(proxy, prompts, wait)) {
                // Set before the retry, as the routes themselves aren't given the new credential.
                m_known->setCredential(proxy, credential);
                results = tryRoutes({.routes = std::move(own)}, destinations, request, store, wait);
            }
            std::ranges::move(others, std::back_inserter(results.wantPassword));
        }
    } catch (...) {
        // An exception counts as a failure, too, before it goes on to the caller.
        searches.failedToConnect();
        throw;
    }
    if (results.worked > 0 && request.purpose == ApplianceConnectJob::Upgrade) {
        const std::lock_guard lock(m_mutex);
        m_lastNode = net::parseHostPortPair(results.host);
    }
    if (results.worked > 0)
        searches.connected();
    else
        searches.failedToConnect();
    // Has to be checked first, as destinations[0] needs an element.
    if (destinations.empty())
        results.connection.trouble = "HOSTS has no host with a port";
    else if (results.connection.trouble.empty())
        results.connection.trouble = destinations[0].ToString() + ": it doesn't answer in time";
    return results;
}

bool CConnectionFactory::isPromptDue(const RouteResults& results, int prompts, bool isPing,
                                     bool mayAsk) const {
    // The count covers all proxies together: three prompts in a search, one otherwise.
    const int maxPrompts = isPing ? 3 : 1;
    const bool isUIEnabled = mayAsk && !isRunningAsService();
    // A password is asked for if nothing has worked, a proxy wants one, and there is somebody to
    // ask: no service, a GUI, and a caller that allows it. Otherwise the values are logged, so
    // that one can see which condition failed.
    if (results.worked == 0 && !results.wantPassword.empty() && isUIEnabled &&
        prompts < maxPrompts && m_gui && !AThread::current().isStopRequested())
        return true;
    const auto text = [](bool is) { return is ? "true" : "false"; };
    const CTCPSocket* const socket = results.connection.socket.get();
    LOG(SOCK_PROXY, DBG1) << "Sock Is Connected: (" << static_cast<const void*>(socket) << ") "
                          << text(socket && socket->isConnected());
    LOG(SOCK_PROXY, DBG1) << "Not showing proxy credentials prompt";
    LOG(SOCK_PROXY, DBG1) << "Got socket: " << text(socket);
    LOG(SOCK_PROXY, DBG1) << "Proxies requiring auth: " << results.wantPassword.size();
    LOG(SOCK_PROXY, DBG1) << "UI Enabled: " << text(isUIEnabled);
    LOG(SOCK_PROXY, DBG1) << "Prompts shown: " << prompts << "  Max prompts: " << maxPrompts;
    LOG(SOCK_PROXY, DBG1) << "Is proxy detect: " << text(isPing);
    LOG(SOCK_PROXY, DBG1) << "Good proxies found: " << results.worked;
    LOG(SOCK_PROXY, DBG1) << "ProxyGui provided: " << text(m_gui);
    return false;
}

std::shared_ptr<ICredential> CConnectionFactory::askForCredential(const net::ProxyServer& proxy,
                                                                  int prompts,
                                                                  const host::Wait& wait) {
    eventProxyCredentialsPrompt.emit();
    LOG(SOCK_PROXY, DBG1) << "showing proxy credentials prompt (" << prompts << "'th time)";
    // m_gui isn't null here, as isPromptDue() has checked it. The prompt ends with the limit or
    // when this thread is to stop.
    auto credential =
        m_gui->getCredentials(proxy.ToURI(), {wait.limit, &AThread::current().stopFlag()});
    LOG(SOCK_PROXY, DBG1) << "proxy credentials prompt "
                          << (credential ? "completed" : "cancelled");
    return credential;
}

RouteResults CConnectionFactory::proxyDetectPrivate(const Hosts& hosts, const host::Wait& wait,
                                                    bool mayAsk) {
    TRACE(NONE, DBG1, "CConnectionFactory::proxyDetectPrivate");
    return connectPrivate(hosts, {ApplianceConnectJob::Ping}, wait, mayAsk);
}

// Users and neighbours aren't asked for theirs, as that takes seconds. Another network's proxy has
// its turn when the other ways have had five: a VPN may lead there again.
bool CConnectionFactory::findPrescribedWay(const Hosts& hosts) {
    const std::vector<HostPortPair> destinations = destinationsOf(hosts);
    ProxyConfigDB store = proxies();
    GatheredRoutes gathered{.routes = store.buildCandidates(destinations)};
    GetMachineProxyConfig(destinations, gathered);
    std::erase_if(gathered.routes,
                  [](const ProxyCandidate& route) { return route.trust == net::Trust::None; });
    // 7 seconds leave two for a proxy of another network, after the five that it has to wait.
    const auto found = tryRoutes(gathered, destinations, {ApplianceConnectJob::Ping}, store, {7s});
    if (found.worked > 0)
        searchesFor(hosts).found();
    // A busy appliance has been reached, so the way is good, though found() isn't called for it.
    return found.worked > 0 || found.connection.isBusy;
}

std::optional<ManualProxyInfo> CConnectionFactory::manualProxyConfiguration() {
    TRACE(SOCK_PROXY, DBG1, "CConnectionFactory::manualProxyConfiguration");
    return firstOf(proxies().Get({}, ProxyConfigDB::GlobalManual));
}

std::optional<ManualProxyInfo> CConnectionFactory::getLastGoodProxy(
    const HostPortPair& destination) {
    return firstOf(proxies().Get(destination, ProxyConfigDB::LastGood));
}

void CConnectionFactory::migrateDeployTimeProxyCredentials(const ManualProxyInfo& info) {
    // Stored where manualProxyConfiguration() looks, with a null credential if there is no
    // password.
    proxies().Add({}, ProxyConfigDB::GlobalManual, {info.proxy, credentialOf(info)});
}

void CConnectionFactory::reserveProxyPassword(const ManualProxyInfo& info) {
    if (const auto credential = credentialOf(info))
        m_known->reserveCredential(info.proxy, credential);
}

bool CConnectionFactory::judgeConnection(const std::string& host, const std::string& peerAddress,
                                         bool wasUseful) {
    // Must be read before setFailing() changes the record, or a first failure would look like a
    // repeated one.
    const auto failedBefore = net::failingPeers();
    net::setFailing(peerAddress, !wasUseful);
    const std::vector<net::ProxyServer> last = lastProxies({host});
    if (last.empty())
        return false;
    // For a direct way true means that another address is worth a try. With two addresses the
    // first useless one gives true; after the second both are failing, and the result is false.
    // The lookup stands last, as it can take 5 seconds. Element [0] exists, since lastProxies()
    // went through the same destinations and found an entry.
    if (last[0].scheme == net::ProxyServer::Direct)
        return !wasUseful && !failedBefore.contains(peerAddress) &&
               hasUnfailingAddress(destinationsOf({host})[0].host());
    const std::string proxy = last[0].ToURI();
    net::setFailing(proxy, !wasUseful);
    if (wasUseful)
        return false;
    LOG(SOCK_PROXY, WARNING) << "The connection through " << proxy << " was of no use";
    // A proxy's first failure drops the record of searches and returns true. If it fails again
    // without having been useful in between, the result is false, so that one bad proxy doesn't
    // cause search after search.
    if (failedBefore.contains(proxy))
        return false;
    // Others than those that are known may lead there, too.
    searchesFor({host}).forget();
    return true;
}
