#pragma once

#include <map>
#include <string>
#include <string_view>

#include "socket/proxy_server.h"

// The proxy that somebody has entered for this endpoint, with the password in clear: don't log its
// texts. Without a proxy the user and the password don't matter.
struct ManualProxyInfo {
    net::ProxyServer proxy;
    std::string username;
    std::string password;

    // Host names ignore the case of letters.
    bool operator==(const ManualProxyInfo& other) const;

    // With the keys "pl", "pu" and "pw", as far as there is something to say.
    std::map<std::string, std::string> toMap() const;
    static ManualProxyInfo fromMap(const std::map<std::string, std::string>& map);

    // The map as one text.
    std::string toString() const;
    static ManualProxyInfo fromString(std::string_view text);
};
