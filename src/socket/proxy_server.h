#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "socket/host_port_pair.h"

namespace net {

// How a connection reaches its destination: directly or through a proxy.
//
// Texts that can't be read are logged and give an Invalid one, which has no text itself.
struct ProxyServer {
    enum Scheme : int32_t { Invalid, Direct, Http, Socks4, Socks5 };

    // "socks5://proxy:1080" or "direct://"; just "proxy:80" has the default scheme. Without a port
    // it is the usual one.
    static ProxyServer FromString(std::string_view text, Scheme defaultScheme = Http);
    // An entry as proxy scripts return it: "SOCKS5 proxy:1080" or "DIRECT".
    static ProxyServer FromPacString(std::string_view text);

    std::string ToURI() const;  // "proxy:80" for HTTP
    std::string ToPacString() const;

    // All direct connections are equal.
    bool operator==(const ProxyServer& other) const { return !(*this < other || other < *this); }
    bool operator<(const ProxyServer& other) const;

    Scheme scheme = Invalid;
    HostPortPair hostPort;
};

// For lines of the log. People write "http://user:password@proxy", also in lists of proxies and in
// URLs; all before the last "@" is hidden.
std::string withoutUser(std::string_view text);

}  // namespace net
