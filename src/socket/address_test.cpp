#include "socket/address.h"

#include <gtest/gtest.h>

#include "config/testing.h"

using net::Bytes;

namespace {

TEST(Addresses, areReadFromText) {
    const Bytes local = {0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    const struct {
        const char* text;
        net::AddressKind kind, withIPv6;
        Bytes bytes;
    } cases[] = {
        {"10.0.0.1", net::IPv4Address, net::IPv4Address, {10, 0, 0, 1}},
        {"10.0.0.1:8080", net::IPv4Address, net::IPv4Address, {10, 0, 0, 1}},
        {"0.0.0.0", net::NoAddress, net::NoAddress, {}},
        {"255.255.255.255", net::NoAddress, net::NoAddress, {}},
        {"pc.example", net::NoAddress, net::NoAddress, {}},
        {"fe80", net::IPv6Subnet, net::IPv6Subnet, {0xFE, 0x80}},
        {"host", net::IPv6Subnet, net::IPv6Subnet, {0, 0}},
        {"fe80::1", net::NoAddress, net::IPv6Address, local},
        {"[fe80::1]:443", net::NoAddress, net::IPv6Address, local},
        {"[fe80::1", net::NoAddress, net::IPv6Address, local},
        {"", net::NoAddress, net::NoAddress, {}},
    };
    for (const bool isIPv6On : {false, true}) {
        const TestSite site{{"IPV6", isIPv6On ? "1" : "0"}};
        for (const auto& test : cases) {
            SCOPED_TRACE(test.text);
            const auto kind = isIPv6On ? test.withIPv6 : test.kind;
            Bytes bytes = {1};
            EXPECT_EQ(net::addressStringToBytes(test.text, &bytes), kind);
            EXPECT_EQ(bytes, kind == net::NoAddress ? Bytes() : test.bytes);
        }
    }
}

TEST(Addresses, areWrittenAsText) {
    Bytes loopback(16, 0);
    loopback.back() = 1;
    EXPECT_EQ(net::addressBytesToString({0xFE, 0x80}), "fe80");
    EXPECT_EQ(net::addressBytesToString({10, 0, 0, 1}), "10.0.0.1");
    EXPECT_EQ(net::addressBytesToString({10, 0, 0}), "");
    EXPECT_EQ(net::addressBytesToString(loopback), "");
    const TestSite site{{"IPV6", "1"}};
    EXPECT_EQ(net::addressBytesToString(loopback), "::1");

    const net::SocketAddress address(loopback, 443);
    EXPECT_EQ(addressToString(address), "::1");
    EXPECT_EQ(address.port(), 443);
}

TEST(Addresses, areLookedUp) {
    const auto list = net::AddressList::lookup("localhost", net::AddressList::defaultFamily());
    ASSERT_FALSE(list.addresses.empty());
    EXPECT_EQ(addressToString(list.addresses[0]), "127.0.0.1");
    EXPECT_EQ(net::AddressList::lookup("localhost", net::AddressList::IPv4, true).canonicalName,
              "localhost");

    EXPECT_EQ(net::AddressList::lookup("nobody.invalid", net::AddressList::Any).status / 10, 1100);
    const auto tooLong = net::AddressList::lookup(std::string(4097, 'a'), net::AddressList::Any);
    EXPECT_TRUE(tooLong.addresses.empty());
    EXPECT_EQ(tooLong.status, 0);
}

TEST(MacAddress, hasATextForm) {
    EXPECT_EQ(net::formatMacAddress({0x00, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E}), "00:1a:2b:3c:4d:5e");
    EXPECT_EQ(net::formatMacAddress({0, 1, 2, 3, 4}), "");

    const struct {
        const char* text;
        bool isValid;
        Bytes bytes;
    } cases[] = {
        {" 00:1A:2b:3c:4d:5e\n", true, {0x00, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E}},
        {"aa:bb", true, {0xAA, 0xBB}},
        {"a::b", true, {0x0A, 0x00, 0x0B}},
        {"1:2:3:4:5:6:7", false, {1, 2, 3, 4, 5, 6}},
        {"00-1a-2b-3c-4d-5e", false, {}},
        {"123", false, {}},
        {"xx", false, {}},
    };
    for (const auto& test : cases) {
        Bytes bytes = {9};
        EXPECT_EQ(net::parseMacAddress(test.text, bytes), test.isValid) << test.text;
        EXPECT_EQ(bytes, test.bytes) << test.text;
    }
}

}  // namespace
