#include "net/fennor_connection_factory.h"

#include "config/site_settings.h"
#include "text/escaped_text.h"

CConnectionFactory::Hosts getSiteHosts() {
    return escapedTextToVector(getSiteSetting("HOSTS"), '/');
}

CConnectionFactory::Hosts getLastHosts(const std::string& lastNode) {
    return lastNode.empty() ? getSiteHosts() : CConnectionFactory::Hosts{lastNode};
}

ConnectionResult CFennorConnectionFactory::connectApp(const std::string& protocol,
                                                      const ConnectionSettings& settings) {
    return connectApp(getSiteHosts(), protocol, settings);
}

std::unique_ptr<CTCPSocket> CFennorConnectionFactory::connectHTTP(bool useTLS, int timeoutSeconds,
                                                                  bool mayAsk) {
    return connectHTTP(getSiteHosts(), useTLS, timeoutSeconds, mayAsk);
}

bool CFennorConnectionFactory::detectProxy(int timeoutSeconds, bool inConsoleUser) {
    return proxyDetect(getSiteHosts(), timeoutSeconds, inConsoleUser);
}

std::optional<ManualProxyInfo> CFennorConnectionFactory::getLastGoodProxy(const Hosts& hosts) {
    for (const net::HostPortPair& destination : destinationsOf(hosts)) {
        if (auto proxy = getLastGoodProxy(destination))
            return proxy;
    }
    return {};
}
