/*
 * Tests that an interface survives the way to text and back, that masks and prefixes match, and
 * that unusable values read and write as empty. ethernet() is the complete example that the first
 * test starts from.
 */
#include "socket/network_interface.h"

#include <gtest/gtest.h>

#include "config/testing.h"

using net::NetworkInterface;

namespace {

// The name has a semicolon and a line break, which must be escaped as the text itself separates
// its fields with semicolons.
NetworkInterface ethernet() {
    return {
        .name = "eth0;\n",
        .ipAddress = {10, 0, 16, 7},
        .broadcastAddress = {10, 0, 31, 255},
        .prefixLength = 20,
        .subnetAddress = {10, 0, 16, 0},
        .hardwareAddress = {0, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E},
        .gatewayAddress = {10, 0, 16, 1},
        .gatewayHardwareAddress = {0, 1, 2, 3, 4, 5},
    };
}

TEST(NetworkInterface, travelsAsText) {
    // The keys come in alphabetical order, not in that of the fields.
    const std::string text =
        "gw_hw=00:01:02:03:04:05;gw_ip=10.0.16.1;ip_ad=10.0.16.7;ip_bc=10.0.31.255;"
        "ip_hw=00:1a:2b:3c:4d:5e;ip_nm=eth0\\;\\n;ip_pf=20;ip_sn=10.0.16.0";
    EXPECT_EQ(ethernet().toString(), text);
    EXPECT_EQ(NetworkInterface::fromString(text), ethernet());

    const TestSite site{{"IPV6", "1"}};
    NetworkInterface ipv6 = ethernet();
    ipv6.ipAddress = net::Bytes(16, 0x20);
    // Two bytes, which must come back although they are no complete address.
    ipv6.subnetAddress = {0xFE, 0x80};
    EXPECT_NE(ipv6.toString().find("ip_sn=fe80"), std::string::npos);
    EXPECT_EQ(NetworkInterface::fromString(ipv6.toString()), ipv6);
}

TEST(NetworkInterface, knowsMasksAndPrefixes) {
    const std::pair<uint16_t, net::Bytes> cases[] = {{0, {0, 0, 0, 0}},
                                                     {20, {255, 255, 240, 0}},
                                                     {24, {255, 255, 255, 0}},
                                                     {32, net::Bytes(4, 255)}};
    // Each pair is checked in both directions.
    for (const auto& [prefix, mask] : cases) {
        EXPECT_EQ(net::maskFromPrefix(prefix), mask) << prefix;
        EXPECT_EQ(net::prefixFromMask(mask), prefix);
    }
    // A prefix beyond 32 bits gives the full IPv4 mask.
    EXPECT_EQ(net::maskFromPrefix(64), net::Bytes(4, 255));
    EXPECT_EQ(net::prefixFromMask(net::Bytes(16, 255)), 128);
    EXPECT_EQ(net::prefixFromMask({255}), std::nullopt);
}

TEST(NetworkInterface, leavesOutWhatHasNoText) {
    const std::string text = "gw_hw=;gw_ip=;ip_ad=;ip_bc=;ip_hw=;ip_nm=tun0;ip_pf=0;ip_sn=";
    NetworkInterface tunnel;
    tunnel.name = "tun0";
    NetworkInterface odd = tunnel;
    // Three bytes are no IP address and two no hardware address, so both are written as empty.
    odd.ipAddress = {1, 2, 3};
    odd.hardwareAddress = {1, 2};
    EXPECT_EQ(odd.toString(), text);
    // Empty, missing and unreadable values all give the same interface, with "many" as prefix
    // length 0.
    for (const char* same :
         {text.c_str(), "ip_nm=tun0", "ip_nm=tun0;ip_ad=host;ip_hw=x:y;ip_pf=many"})
        EXPECT_EQ(NetworkInterface::fromString(same), tunnel) << same;
}

}  // namespace
