#include "socket/manual_proxy_info.h"

#include "text/escaped_text.h"

bool ManualProxyInfo::operator==(const ManualProxyInfo& other) const {
    const bool isDirect = proxy.scheme == net::ProxyServer::Direct;
    return proxy.scheme == other.proxy.scheme &&
           (isDirect || proxy.hostPort == other.proxy.hostPort) && username == other.username &&
           password == other.password;
}

std::map<std::string, std::string> ManualProxyInfo::toMap() const {
    if (proxy.scheme == net::ProxyServer::Invalid)
        return {};
    std::map<std::string, std::string> map = {{"pl", proxy.ToURI()}};
    if (!username.empty())
        map["pu"] = username;
    if (!password.empty())
        map["pw"] = password;
    return map;
}

ManualProxyInfo ManualProxyInfo::fromMap(const std::map<std::string, std::string>& map) {
    const auto proxy = map.find("pl");
    if (proxy == map.end())
        return {};
    const auto textOf = [&](const char* key) {
        const auto found = map.find(key);
        return found == map.end() ? std::string() : found->second;
    };
    return {net::ProxyServer::FromString(proxy->second), textOf("pu"), textOf("pw")};
}

std::string ManualProxyInfo::toString() const {
    return mapToEscapedText(toMap());
}

ManualProxyInfo ManualProxyInfo::fromString(std::string_view text) {
    return fromMap(escapedTextToMap(text));
}
