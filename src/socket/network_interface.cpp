#include "socket/network_interface.h"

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
    addressStringToBytes(values["ip_sn"], &result.subnetAddress);
    result.hardwareAddress = hardware("ip_hw");
    result.gatewayAddress = address("gw_ip");
    result.gatewayHardwareAddress = hardware("gw_hw");
    return result;
}

}  // namespace net
