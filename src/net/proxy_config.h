#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "socket/proxy_server.h"

namespace net {

// The proxies of one source: one for everything, or some for each scheme of URLs.
struct SchemeProxies {
    enum Mode { None, Single, PerScheme };

    // "proxy:80" or "http=proxy:80;https=other:443;socks=third:1080". Entries that can't be read
    // are logged and stay Invalid.
    static SchemeProxies parse(std::string_view text);

    Mode mode = None;
    ProxyServer single;
    ProxyServer http, https, ftp, socks;

private:
    ProxyServer* slotFor(std::string_view scheme);
};

struct ProxyConfig {
    bool autoDetect = false;  // the network is to be asked for a script
    std::string bypassList;   // hosts to reach without these proxies, separated by ";"
    std::string pacUrl;
    SchemeProxies proxies;
};

// A place where somebody may have entered or announced proxies.
class ProxyConfigService {
public:
    virtual ~ProxyConfigService() = default;

    // Reads the place anew, and writes only what it finds. When it returns false, don't use the
    // config.
    virtual bool GetProxyConfig(ProxyConfig* config) = 0;
};

using ProxyConfigServices = std::vector<std::shared_ptr<ProxyConfigService>>;

// The settings of the present user; an URL of a script wins over the network's own one.
class ProxyConfigServiceWinHTTP_IE : public ProxyConfigService {
public:
    bool GetProxyConfig(ProxyConfig* config) override;
};

// Those of the machine. They always ask for the network's script.
class ProxyConfigServiceWinHTTP_Service : public ProxyConfigService {
public:
    bool GetProxyConfig(ProxyConfig* config) override;
};

// Those of the default connection, which the present user has, too. It doesn't look for scripts.
class ProxyConfigServiceWinInet : public ProxyConfigService {
public:
    bool GetProxyConfig(ProxyConfig* config) override;
};

}  // namespace net
