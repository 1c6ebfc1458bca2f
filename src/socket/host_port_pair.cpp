#include "socket/host_port_pair.h"

#include <algorithm>
#include <stdexcept>

#include "text/strings.h"

namespace net {

namespace {

std::string_view withoutBrackets(std::string_view host) {
    const bool hasBrackets = host.size() >= 2 && host.front() == '[' && host.back() == ']';
    return hasBrackets ? host.substr(1, host.size() - 2) : host;
}

}  // namespace

HostPortPair::HostPortPair(std::string_view host, uint16_t port)
    : m_host(withoutBrackets(host)), m_port(port) {
    if (!isValidHostname(m_host))
        throw std::runtime_error("Invalid hostname: " + m_host);
}

std::string HostPortPair::HostForURL() const {
    return m_host.find(':') == m_host.npos ? m_host : "[" + m_host + "]";
}

std::string HostPortPair::ToString() const {
    return HostForURL() + ":" + std::to_string(m_port);
}

bool HostPortPair::operator==(const HostPortPair& other) const {
    return m_port == other.m_port && equalsIgnoreCase(m_host, other.m_host);
}

std::optional<SplitHostPort> splitHostPort(std::string_view text) {
    if (text.empty())
        return std::nullopt;

    const size_t colon = text.rfind(':');
    const size_t bracket = text.rfind(']');
    const bool isBracketed = text.front() == '[' || bracket != text.npos;
    const bool isBareAddress = !isBracketed && text.find(':') != colon;
    const bool endsInBracket = isBracketed && (bracket == text.npos || colon < bracket);
    if (colon == text.npos || isBareAddress || endsInBracket)
        return SplitHostPort{std::string(text), -1};

    std::string_view port = text.substr(colon + 1);
    port.remove_prefix(std::min(port.find_first_not_of('0'), port.size()));
    const bool isNumber = port.find_first_not_of("0123456789") == port.npos;
    if (colon == 0 || port.empty() || port.size() > 5 || !isNumber || stringToInt(port) > 0xFFFF)
        return std::nullopt;
    return SplitHostPort{std::string(text.substr(0, colon)), stringToInt(port)};
}

std::optional<HostPortPair> parseHostPortPair(std::string_view text) {
    const auto split = splitHostPort(text);
    if (!split || split->port < 0 || !isValidHostname(withoutBrackets(split->host)))
        return std::nullopt;
    return HostPortPair(split->host, uint16_t(split->port));
}

}  // namespace net
