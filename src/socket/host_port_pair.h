#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace net {

// A server, a proxy or a destination by name. An IPv6 address is kept without its brackets.
class HostPortPair {
public:
    HostPortPair() = default;
    // Throws std::runtime_error for a text that can't name a host; the empty one can.
    HostPortPair(std::string_view host, uint16_t port);

    const std::string& host() const { return m_host; }
    uint16_t port() const { return m_port; }

    std::string HostForURL() const;  // with brackets where a URL needs them
    std::string ToString() const;    // "proxy:3128", "[fe80::1]:8080"

    // Upper and lower case are the same.
    bool operator==(const HostPortPair& other) const;

private:
    std::string m_host;
    uint16_t m_port = 0;
};

struct SplitHostPort {
    std::string host;  // as written, brackets included
    int port;          // -1 when the text names none
};

// Takes "example:8080", "[::1]:443", "::1" or "example" apart. None when the port isn't one.
std::optional<SplitHostPort> splitHostPort(std::string_view text);

// None as well when the text has no port, or no host that could exist.
std::optional<HostPortPair> parseHostPortPair(std::string_view text);

}  // namespace net
