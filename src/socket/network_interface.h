#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "socket/address.h"

namespace net {

// One address of a network adapter, and where it leads. An adapter with two addresses counts as
// two. Addresses have 4 or 16 bytes.
struct NetworkInterface {
    std::string name;  // of the adapter
    Bytes ipAddress;
    Bytes broadcastAddress;
    uint16_t prefixLength = 0;
    Bytes subnetAddress;  // with IPv6 only the two bytes that tell subnets of a site apart
    Bytes hardwareAddress;
    Bytes gatewayAddress;  // empty like the next, unless both are known
    Bytes gatewayHardwareAddress;

    bool operator==(const NetworkInterface&) const = default;

    // "gw_hw=;gw_ip=;ip_ad=10.0.0.7;...", with an empty text for an address that has none. What is
    // missing or wrong in a text reads as empty.
    std::string toString() const;
    static NetworkInterface fromString(std::string_view text);
};

// The number of bits that a mask of 4 or 16 bytes begins with: 20 for 255.255.240.0, and back. None
// for other sizes.
std::optional<uint16_t> prefixFromMask(const Bytes& mask);
Bytes maskFromPrefix(uint16_t prefixLength);  // for IPv4

// Tells a record its subnet from its address and the length of the prefix.
void extractSubnetAddress(NetworkInterface& record);

}  // namespace net
