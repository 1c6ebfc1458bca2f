#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "net/known_proxies.h"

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
};

struct ProxyConfig {
    bool autoDetect = false;      // the network is to be asked for a script
    std::string bypassList = {};  // hosts to reach without these proxies, separated by ";"
    std::string pacUrl = {};
    bool isAdministrators = false;  // of this machine, so that the script may ask who we are
    Trust trust = Trust::Always, trustInScript = Trust::Always;
    SchemeProxies proxies = {};
};

// The places where somebody may have entered or announced proxies. Each call reads the place anew;
// one that can't be read or says nothing of use gives an empty config.

// The settings of the present user. The URL of his script wins over the network's own one.
ProxyConfig userProxies();
// Those of his desktop, GNOME or KDE. One for each that has some.
std::vector<ProxyConfig> desktopProxies();
// Those of the default connection, which the present user has, too. It doesn't look for scripts.
ProxyConfig defaultConnectionProxies();
// Those of the machine. They always ask for the network's script.
ProxyConfig machineProxies();

// What the users of this machine have entered, also those who aren't logged on, here and in the
// settings of their desktops: first up to ten scripts, then up to ten proxies. For the service, as
// only root can act for all of them.
std::vector<ProxyConfig> proxiesOfAllUsers();
// One for each Firefox profile that the present user has.
std::vector<ProxyConfig> firefoxProxies();
// Asks the local networks, for at least two seconds, which proxies they have for this company. The
// two with the lowest weights.
std::vector<ProxyConfig> mdnsProxies();

}  // namespace net
