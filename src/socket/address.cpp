#include "socket/address.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <optional>

#include "config/site_settings.h"
#include "host/socket_error.h"
#include "log/log.h"
#include "platform/environment.h"
#include "socket/failing_peers.h"
#include "text/hex.h"
#include "text/strings.h"
#include "text/token.h"

using host::SocketError;

namespace net {

namespace {

constexpr size_t ipv4Size = sizeof(in_addr), ipv6Size = sizeof(in6_addr);

// Up to two hexadecimal digits; none are 0.
std::optional<uint8_t> parseHexByte(std::string_view text) {
    if (text.empty())
        return 0;
    return text.size() <= 2 ? wholeNumber<uint8_t>(text, 16) : std::nullopt;
}

std::string hexOf(const Bytes& bytes) {
    return toHex({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::string withoutIPv4Port(std::string_view text) {
    std::string address(text.substr(0, text.find(':')));
    if (address.size() < text.size())
        LOG(SOCK, DBG2) << "Stripped IPv4 address with port from " << text << " to " << address;
    return address;
}

std::string withoutIPv6Port(std::string_view text) {
    if (!text.starts_with('['))
        return std::string(text);
    std::string address(text.substr(1, text.find(']') - 1));
    LOG(SOCK, DBG2) << "Stripped IPv6 address with port from " << text << " to " << address;
    return address;
}

int lookupStatus(int result) {
    switch (result) {
        case 0:
            return 0;
        case EAI_AGAIN:
            return SocketError::LookupUnavailable;
        case EAI_FAIL:
            return SocketError::LookupFailed;
        case EAI_NODATA:
        case EAI_ADDRFAMILY:
            return SocketError::NoAddress;
        case EAI_MEMORY:
            return SocketError::OutOfMemory;
        case EAI_SYSTEM:
            return host::keepSocketError();
        default:
            return SocketError::HostUnknown;
    }
}

}  // namespace

bool isIPv6Enabled() {
    return CEnvironment::IsOSAtLeast(CEnvironment::WindowsVista, CEnvironment::GetOSType()) &&
           getSiteSetting("IPV6") == "1";
}

AddressKind addressStringToBytes(std::string_view text, Bytes* bytes) {
    Bytes unused;
    Bytes& result = bytes ? *bytes : unused;

    if (text.size() == 4) {
        result = {parseHexByte(text.substr(0, 2)).value_or(0),
                  parseHexByte(text.substr(2)).value_or(0)};
        LOGF(SOCK, DBG3, "Found IPv6 subnet [0x%02x%02x]", result[0], result[1]);
        return IPv6Subnet;
    }
    if (text.find('.') != text.npos) {
        result.resize(ipv4Size);
        const bool isValid = inet_pton(AF_INET, withoutIPv4Port(text).c_str(), result.data()) == 1;
        if (isValid && result != Bytes(ipv4Size, 0) && result != Bytes(ipv4Size, 255))
            return IPv4Address;
    } else if (isIPv6Enabled()) {
        result.resize(ipv6Size);
        if (inet_pton(AF_INET6, withoutIPv6Port(text).c_str(), result.data()) == 1)
            return IPv6Address;
    }
    result.clear();
    return NoAddress;
}

std::string addressBytesToString(const Bytes& bytes) {
    if (bytes.size() == 2)
        return hexOf(bytes);
    if (bytes.size() != ipv4Size && (bytes.size() != ipv6Size || !isIPv6Enabled()))
        return {};
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(bytes.size() == ipv4Size ? AF_INET : AF_INET6, bytes.data(), text,
                     sizeof text);
}

std::string formatMacAddress(const Bytes& bytes) {
    if (bytes.size() != macSize)
        return {};
    std::string text = hexOf(bytes);
    for (size_t at = text.size() - 2; at > 0; at -= 2)
        text.insert(at, ":");
    return text;
}

bool parseMacAddress(std::string_view text, Bytes& bytes) {
    bytes.clear();
    text = trim(text);
    while (!text.empty()) {
        const auto byte = parseHexByte(popToken(text, ':'));
        if (bytes.size() == macSize || !byte)
            return false;
        bytes.push_back(*byte);
    }
    return true;
}

SocketAddress::SocketAddress(const sockaddr* address, socklen_t length) : size(length) {
    memcpy(&storage, address, length);
}

SocketAddress::SocketAddress(const Bytes& bytes, uint16_t port) {
    if (bytes.size() == ipv4Size) {
        auto* address = reinterpret_cast<sockaddr_in*>(&storage);
        address->sin_family = AF_INET;
        memcpy(&address->sin_addr, bytes.data(), bytes.size());
        size = sizeof *address;
    } else {
        auto* address = reinterpret_cast<sockaddr_in6*>(&storage);
        address->sin6_family = AF_INET6;
        memcpy(&address->sin6_addr, bytes.data(), ipv6Size);
        size = sizeof *address;
    }
    setPort(port);
}

// The port lies at the same place in the addresses of both families.
static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));

uint16_t SocketAddress::port() const {
    return ntohs(reinterpret_cast<const sockaddr_in*>(&storage)->sin_port);
}

void SocketAddress::setPort(uint16_t port) {
    reinterpret_cast<sockaddr_in*>(&storage)->sin_port = htons(port);
}

std::string addressToString(const SocketAddress& address) {
    char text[NI_MAXHOST];
    const int error =
        getnameinfo(address.get(), address.size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    if (error == 0)
        return text;
    LOGF(SOCK, WARNING, "getnameinfo() failed with %d", lookupStatus(error));
    return {};
}

AddressList AddressList::lookup(const std::string& host, Family family, bool withName) {
    constexpr size_t longestHost = 4096;
    AddressList list;
    if (host.empty() || host.size() > longestHost)
        return list;

    addrinfo hints{};
    hints.ai_family = family == IPv4 ? AF_INET : family == IPv6 ? AF_INET6 : AF_UNSPEC;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = withName ? AI_CANONNAME : 0;
    addrinfo* first = nullptr;
    list.status = lookupStatus(getaddrinfo(host.c_str(), nullptr, &hints, &first));
    if (list.status != 0)
        return list;
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(first, freeaddrinfo);
    for (const addrinfo* entry = first; entry; entry = entry->ai_next)
        list.addresses.emplace_back(entry->ai_addr, entry->ai_addrlen);
    if (first->ai_canonname)
        list.canonicalName = first->ai_canonname;
    putFailingLast(list.addresses, addressToString);
    return list;
}

}  // namespace net
