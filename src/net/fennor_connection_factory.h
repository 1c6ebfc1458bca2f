#pragma once

#include "net/connection_factory.h"

// The appliances of the site settings, as "host:port".
CConnectionFactory::Hosts getSiteHosts();
// Or the one node that the agent has connected to last, when there is one.
CConnectionFactory::Hosts getLastHosts(const std::string& lastNode);

// The agent's own way to the appliance: without a list of hosts it takes those of the site
// settings.
class CFennorConnectionFactory : public CConnectionFactory {
public:
    CFennorConnectionFactory(AConfigDB& configStore, ProxyGUI* gui, char protectionLevel)
        : CConnectionFactory(configStore, "Proxy", gui, protectionLevel) {}

    using CConnectionFactory::connectApp;
    ConnectionResult connectApp(const std::string& protocol, const ConnectionSettings& settings);
    using CConnectionFactory::connectHTTP;
    std::unique_ptr<CTCPSocket> connectHTTP(bool useTLS, int timeoutSeconds, bool mayAsk = true);

    bool detectProxy(int timeoutSeconds, bool inConsoleUser);

    using CConnectionFactory::getLastGoodProxy;
    // Of the first host that has one.
    std::optional<ManualProxyInfo> getLastGoodProxy(const Hosts& hosts = getSiteHosts());
};
