/*
 * Carries the description of a network interface to text and back, and calculates with masks,
 * prefixes and subnets. toString and fromString share the same short keys, so a change to one
 * needs the same change in the other. extractSubnetAddress relies on maskFromPrefix and needs the
 * address and prefix length to be set before.
 */
#include "socket/network_interface.h"

#include <algorithm>
#include <bit>

#include "log/log.h"
#include "text/escaped_text.h"
#include "text/strings.h"

namespace net {

std::string NetworkInterface::toString() const {
    return mapToEscapedText({
        {"ip_nm", name},
        {"ip_ad", addressBytesToString(ipAddress)},
        {"ip_bc", addressBytesToString(broadcastAddress)},
        {"ip_pf", std::to_string(prefixLength)},
        {"ip_sn", addressBytesToString(subnetAddress)},
        {"ip_hw", formatMacAddress(hardwareAddress)},
        {"gw_ip", addressBytesToString(gatewayAddress)},
        {"gw_hw", formatMacAddress(gatewayHardwareAddress)},
    });
}

NetworkInterface NetworkInterface::fromString(std::string_view text) {
    // Not const, as looking up a missing key with [] adds it with an empty text.
    auto values = escapedTextToMap(text);
    const auto address = [&](const char* key) {
        Bytes bytes;
        return isAddress(addressStringToBytes(values[key], &bytes)) ? bytes : Bytes();
    };
    const auto hardware = [&](const char* key) {
        Bytes bytes;
        return parseMacAddress(values[key], bytes) ? bytes : Bytes();
    };

    NetworkInterface result;
    result.name = values["ip_nm"];
    result.ipAddress = address("ip_ad");
    result.broadcastAddress = address("ip_bc");
    result.prefixLength = stringToNumber<uint16_t>(values["ip_pf"]);
    // Taken without asking isAddress, since the subnet of IPv6 is two bytes and no whole address.
    addressStringToBytes(values["ip_sn"], &result.subnetAddress);
    result.hardwareAddress = hardware("ip_hw");
    result.gatewayAddress = address("gw_ip");
    result.gatewayHardwareAddress = hardware("gw_hw");
    return result;
}

std::optional<uint16_t> prefixFromMask(const Bytes& mask) {
    if (mask.size() != 4 && mask.size() != 16)
        return std::nullopt;
    const auto end = std::ranges::find_if(mask, [](uint8_t byte) { return byte != 0xff; });
    return uint16_t((end - mask.begin()) * 8 + (end == mask.end() ? 0 : std::countl_one(*end)));
}

Bytes maskFromPrefix(uint16_t prefixLength) {
    Bytes mask;
    // For 20, left is 20, 12, 4 and -4, clamped to 8, 8, 4 and 0, which gives 255, 255, 240 and 0.
    // More than 32 gives only ones.
    for (int left = prefixLength; mask.size() < 4; left -= 8)
        mask.push_back(uint8_t(0xff00 >> std::clamp(left, 0, 8)));
    return mask;
}

void extractSubnetAddress(NetworkInterface& record) {
    const Bytes& address = record.ipAddress;
    Bytes& subnet = record.subnetAddress;
    // Cleared first, so that an address of another size leaves the subnet empty.
    subnet.clear();
    if (address.size() == 4) {
        std::ranges::transform(address, maskFromPrefix(record.prefixLength),
                               std::back_inserter(subnet), std::bit_and());
        LOG(SOCK, DBG3) << "Found IPv4 subnet address[" << addressBytesToString(subnet) << "]";
    } else if (address.size() == 16) {
        // Bytes 6 and 7, whatever the prefix length is.
        subnet = {address[6], address[7]};
        LOG(SOCK, DBG3) << "Found IPv6 subnet address[" << addressBytesToString(subnet) << "]";
    } else {
        LOG(SOCK, ERROR) << "extractSubnetAddress - Invalid IP address size[" << address.size()
                         << "] - Aborting";
    }
}

}  // namespace net
