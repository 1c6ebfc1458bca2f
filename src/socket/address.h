#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace net {

using Bytes = std::vector<uint8_t>;

// Off unless the site's setting "IPV6" is "1".
bool isIPv6Enabled();

enum AddressKind {
    NoAddress = 0,
    IPv6Subnet = 1,  // two bytes. Any text of four characters is taken for one, "host" too
    IPv4Address = 2,
    IPv6Address = 3,
};

// Reads "10.0.0.1" or "fe80::1", leaving a port behind it away. Ask isAddress(), not for "not 0":
// see IPv6Subnet. With IPv6 off there is no IPv6Address.
AddressKind addressStringToBytes(std::string_view text, Bytes* bytes = nullptr);
inline bool isAddress(AddressKind kind) {
    return kind == IPv4Address || kind == IPv6Address;
}

// Of 2, 4 or 16 bytes; empty for another count, and for 16 with IPv6 off.
std::string addressBytesToString(const Bytes& bytes);

constexpr size_t macSize = 6;
// "00:1a:2b:3c:4d:5e"; empty unless there are six bytes.
std::string formatMacAddress(const Bytes& bytes);
// False for a text that is none, or is too long. Fewer than six bytes are fine: count them.
bool parseMacAddress(std::string_view text, Bytes& bytes);

// An address and a port, as the system's socket calls take them.
struct SocketAddress {
    SocketAddress() = default;
    SocketAddress(const sockaddr* address, socklen_t size);
    SocketAddress(const Bytes& bytes, uint16_t port);  // 4 or 16 bytes

    int family() const { return storage.ss_family; }
    uint16_t port() const;
    void setPort(uint16_t port);

    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }

    sockaddr_storage storage{};
    socklen_t size = sizeof storage;
};

std::string addressToString(const SocketAddress& address);  // without the port

// What a host name stands for, in the order in which to try it: see also failing_peers.h.
struct AddressList {
    enum Family { Any = 0, IPv4 = 1, IPv6 = 2 };

    static Family defaultFamily() { return isIPv6Enabled() ? Any : IPv4; }
    // Asks the system, which may take as long as its DNS servers do.
    static AddressList lookup(const std::string& host, Family family, bool withName = false);

    std::vector<SocketAddress> addresses;  // with port 0
    std::string canonicalName;             // when it was asked for
    int status = 0;                        // why there are none, as a host::SocketError
};

}  // namespace net
