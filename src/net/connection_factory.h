#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "config/config_db.h"
#include "net/appliance_connect_job.h"
#include "net/connection_result.h"
#include "net/proxy_config_db.h"
#include "net/proxy_gui.h"
#include "net/proxy_searches.h"
#include "platform/command_line_args.h"
#include "runtime/signals.h"
#include "socket/manual_proxy_info.h"

struct RouteResults;

struct ConnectionSettings {
    int timeout = 300;  // seconds, for all routes together
};

// Opens connections to the appliance, whatever lies between: it tries the hosts directly and
// through every proxy that it knows, remembers what worked, and from time to time looks for new
// proxies.
//
// Some proxies want a password, for which the user is asked. In the service nobody is, except for a
// search that a user has ordered.
//
// Hosts are texts like "example.com:443"; others are skipped. A call blocks its thread until there
// is a connection, every route has failed or time is up. Any thread may call, also several at a
// time.
//
// How a connection comes about, by files:
//
//     connection_factory      the order of it all, and whom to ask for the proxies' passwords
//     proxy_searches          when to look for proxies
//     proxy_detection         a search on request, if need be as the user at the console
//     proxy_config_db         the routes known by now, and what each attempt teaches
//     known_proxies           the proxies' passwords, and when not to show them
//     proxy_gathering         for a search: those that the machine, its users and scripts name
//     route_runner            tries them on the threads of a threaded_connector
//     appliance_connect_job   one route: a tunnel, TLS, and a word with the appliance
//     connector               the tunnel, directly or through a proxy
class CConnectionFactory {
public:
    using Hosts = std::vector<std::string>;

    // All it remembers goes into the section `name` of the store, passwords with that protection
    // (security/storable_secure_buffer.h). Without a GUI nobody is asked for passwords. The store
    // and the GUI have to outlive the factory.
    CConnectionFactory(AConfigDB& configStore, const std::string& name, ProxyGUI* gui,
                       char protectionLevel);

    // Emitted before somebody is asked for the password of a proxy.
    signals::signal<> eventProxyCredentialsPrompt;

    // A TLS connection on which the appliance has agreed to speak the protocol.
    ConnectionResult connectApp(const Hosts& hosts, const std::string& protocol,
                                const ConnectionSettings& settings);
    // A connection on which nothing has been sent yet. Null when it failed. While the hosts are
    // down or silent it leads to the one that connectApp() has reached last, as that may be another
    // node of their cluster. Without TLS only after setAllowAutoProxy(false), as a search for
    // proxies needs it. `mayAsk`: for passwords.
    std::unique_ptr<CTCPSocket> connectHTTP(const Hosts& hosts, bool useTLS, int timeoutSeconds,
                                            bool mayAsk = true);

    // What an attempt may lack that is still under way, in words for administrators. Empty: nothing
    // that is known.
    std::string missing();

    // Looks for proxies that lead to the hosts, on request in a process of the user at the console,
    // who may know others than the service does and is asked for passwords. False when there is no
    // way.
    bool proxyDetect(const Hosts& hosts, int timeoutSeconds, bool inConsoleUser,
                     bool mayAsk = true);
    // Does the same in this process, and returns the host that was the first to answer.
    std::string findHost(const Hosts& hosts, int timeoutSeconds);
    // For the start of main: when this is the process mentioned above, detects and exits.
    static void main_hook(const CCmdLineArgs& args, ProxyGUI* gui);

    // For whoever has used a connection to tell how that went. After one of no use, its peer and
    // the proxy, if there was one, are the last to be tried. True when this is new and there is
    // another way, so that trying again at once makes sense.
    bool judgeConnection(const std::string& host, const std::string& peerAddress, bool wasUseful);

    // Whether connecting may look for proxies on its own. On from the start.
    void setAllowAutoProxy(bool allow) { m_allowAutoProxy = allow; }

    // The proxy that somebody has entered for all destinations.
    std::optional<ManualProxyInfo> manualProxyConfiguration();
    void migrateDeployTimeProxyCredentials(const ManualProxyInfo& info);
    // Only the password, for when that proxy refuses the present one.
    void reserveProxyPassword(const ManualProxyInfo& info);
    // Whether other programs may be sent through it, too, whatever they do there.
    bool isTrusted(const net::ProxyServer& proxy) { return m_known->isTrustedInUse(proxy); }
    // How the last connection to the destination came about, which may be directly.
    std::optional<ManualProxyInfo> getLastGoodProxy(const net::HostPortPair& destination);

private:
    // Connects, and looks for proxies before the first time, when it fails where they may be others
    // by now, in a new network when it has found any or the last search was in vain, and once a day
    // while the one in use isn't trusted.
    ConnectionResult connectPrivateAllowAutoProxy(const Hosts& hosts,
                                                  const ApplianceConnectJob::Request& request,
                                                  int timeoutSeconds, bool mayAsk);
    // Before connecting by the ways that are known.
    bool isBetterWayWanted(const Hosts& hosts, ProxySearches& searches);
    // That a quick search may name again. One that somebody has entered is tried first anyway.
    bool hasFoundProxies(const Hosts& hosts);
    // That led to any of the hosts, or directly.
    std::vector<net::ProxyServer> lastProxies(const Hosts& hosts);
    RouteResults connectPrivate(const Hosts& hosts, const ApplianceConnectJob::Request& request,
                                const host::Wait& wait, bool mayAsk);
    bool isPromptDue(const RouteResults& results, int prompts, bool isPing, bool mayAsk) const;
    std::shared_ptr<ICredential> askForCredential(const net::ProxyServer& proxy, int prompts,
                                                  const host::Wait& wait);

    // Detection in this process. What has worked may also be a proxy that is prescribed.
    RouteResults detectHere(const Hosts& hosts, int timeoutSeconds, bool mayAsk);
    RouteResults proxyDetectPrivate(const Hosts& hosts, const host::Wait& wait, bool mayAsk);
    // The same in a process of the user at the console.
    bool proxyDetectAsConsoleUser(const Hosts& hosts, int timeoutSeconds);
    // A quick one, which knows only the ways that the machine's settings and networks have named.
    bool findPrescribedWay(const Hosts& hosts);
    // Enters the proxy that the machine's administrator prescribes. False: there is none.
    bool checkProxyOverride();

    ProxySearches searchesFor(const Hosts& hosts) { return {*m_store, hosts}; }
    ProxyConfigDB proxies() { return {*m_store, m_protectionLevel, m_known}; }

    const std::string m_name;
    const std::unique_ptr<AConfigDB> m_store;
    ProxyGUI* const m_gui;
    const char m_protectionLevel;
    const std::shared_ptr<net::KnownProxies> m_known;
    std::atomic<bool> m_allowAutoProxy = true;
    std::mutex m_mutex;
    std::optional<net::HostPortPair> m_lastNode;
};
