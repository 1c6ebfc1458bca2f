#include "net/proxy_config.h"

#include <map>

#include "host/proxy/desktop_proxies.h"
#include "host/user.h"
#include "log/log.h"
#include "net/proxy_resolver.h"
#include "text/strings.h"

namespace net {
namespace {

std::vector<std::string> splitNonEmpty(std::string_view text, std::string_view delimiter) {
    std::vector<std::string> parts = splitAny(text, delimiter);
    std::erase(parts, "");
    return parts;
}

// What somebody has entered. If it is anything, the log hears of it.
const std::string& logged(const char* what, const std::string& text) {
    if (!text.empty())
        LOG(SOCK_PROXY, DBG1) << what << withoutUser(text);
    return text;
}

}  // namespace

SchemeProxies SchemeProxies::parse(std::string_view text) {
    SchemeProxies proxies;
    const std::map<std::string_view, ProxyServer*, IgnoreCase> slots = {{"http", &proxies.http},
                                                                        {"https", &proxies.https},
                                                                        {"ftp", &proxies.ftp},
                                                                        {"socks", &proxies.socks}};
    for (const std::string& entry : splitNonEmpty(text, ";")) {
        const std::vector<std::string> words = splitNonEmpty(entry, "=");
        for (size_t i = 0; i + 1 < words.size(); i += 2) {
            proxies.mode = PerScheme;
            if (const auto slot = slots.find(trim(words[i])); slot != slots.end())
                *slot->second = ProxyServer::FromString(
                    words[i + 1], slot->first == "socks" ? ProxyServer::Socks4 : ProxyServer::Http);
        }
        // A word by itself is a proxy for everything, and ends the list.
        if (words.size() % 2 != 0 && proxies.mode == None) {
            proxies.mode = Single;
            proxies.single = ProxyServer::FromString(words.back());
            break;
        }
    }
    return proxies;
}

ProxyConfig userProxies() {
    ProxyConfig config;
    const auto settings = host::userProxySettings();
    if (!settings) {
        LOG(SOCK, ERROR) << "WinHttpGetIEProxyConfigForCurrentUser failed: " << settings.code();
        return config;
    }
    if (settings->autoDetect) {
        LOG(SOCK_PROXY, DBG1) << "WinHTTP proxy configured for auto detection";
        config.autoDetect = true;
        if (const auto url = detectPacUrl()) {
            config.pacUrl = logged("WinHTTP autodeteted PAC URL ", *url);
            config.trustInScript = Trust::Here;
        } else {
            LOG(SOCK_PROXY, ERROR) << "WinHTTP failed to autodetect PAC URL (" << url.code() << ")";
        }
    }
    config.proxies =
        SchemeProxies::parse(logged("WinHTTP explicit proxy configured: ", settings->proxy));
    config.bypassList = logged("WinHTTP proxy bypass list detected: ", settings->bypass);
    if (!settings->pacUrl.empty()) {
        config.pacUrl = logged("WinHTTP auto configure URL detected: ", settings->pacUrl);
        config.trustInScript = Trust::Always;
    }
    return config;
}

std::vector<ProxyConfig> desktopProxies() {
    std::vector<ProxyConfig> configs;
    for (const host::ProxySettings& settings : host::desktopProxySettings()) {
        LOG(SOCK_PROXY, DBG1) << "The desktop has the proxies [" << withoutUser(settings.proxy)
                              << "] and the script [" << withoutUser(settings.pacUrl) << "]";
        configs.push_back({.autoDetect = settings.autoDetect,
                           .bypassList = settings.bypass,
                           .pacUrl = settings.pacUrl,
                           .proxies = SchemeProxies::parse(settings.proxy)});
    }
    return configs;
}

ProxyConfig machineProxies() {
    ProxyConfig config;
    const auto settings = host::machineProxySettings();
    if (!settings) {
        LOGF(SOCK, ERROR, "WinHttpGetDefaultProxyConfiguration failed: %08X", settings.code());
        return config;
    }
    config.autoDetect = config.isAdministrators = true;
    config.pacUrl = settings->pacUrl;
    if (settings->proxy.empty()) {
        LOG(SOCK_PROXY, DBG1) << "WinHTTP Service configured not to use a proxy";
        return config;
    }
    config.proxies =
        SchemeProxies::parse(logged("WinHTTP Service direct proxy detected: ", settings->proxy));
    config.bypassList = logged("WinHTTP Service proxy bypass detected: ", settings->bypass);
    return config;
}

ProxyConfig defaultConnectionProxies() {
    ProxyConfig config;
    const auto settings = host::userProxySettings();
    if (!settings) {
        LOGF(SOCK_PROXY, ERROR, "InternetQueryOption failed: %08X", settings.code());
        return config;
    }
    config.isAdministrators = host::currentUid() == 0;
    config.autoDetect = settings->autoDetect;
    if (config.autoDetect)
        LOG(SOCK_PROXY, DBG1) << "WinINET configured to autodetect";
    config.pacUrl = logged("WinINET configured to use PAC url: ", settings->pacUrl);
    config.proxies =
        SchemeProxies::parse(logged("WinINET configured to use proxy: ", settings->proxy));
    LOG(SOCK_PROXY, DBG1) << "WinINET configured to use DIRECT";
    config.bypassList = settings->bypass;
    return config;
}

}  // namespace net
