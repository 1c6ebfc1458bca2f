#include "socket/host_port_pair.h"

#include <gtest/gtest.h>

using net::HostPortPair;

namespace {

TEST(HostPortPair, keepsAddressesWithoutBrackets) {
    const HostPortPair address("[fe80::1]", 8080);
    EXPECT_EQ(address.host(), "fe80::1");
    EXPECT_EQ(address.ToString(), "[fe80::1]:8080");
    EXPECT_EQ(HostPortPair("proxy", 3128).ToString(), "proxy:3128");
    EXPECT_EQ(HostPortPair().ToString(), ":0");

    EXPECT_EQ(HostPortPair("Proxy", 1), HostPortPair("pROXY", 1));
    EXPECT_NE(HostPortPair("proxy", 1), HostPortPair("proxy", 2));
}

TEST(HostPortPair, refusesWhatIsNoHost) {
    for (const char* host : {"host:80", "a/b", "a\\b", "[::1", "*"}) {
        try {
            HostPortPair(host, 1);
            ADD_FAILURE() << host;
        } catch (const std::runtime_error& error) {
            EXPECT_EQ(error.what(), "Invalid hostname: " + std::string(host));
        }
    }
}

TEST(HostPortPair, isParsed) {
    const struct {
        const char* text;
        const char* host;  // null: refused
        int port;
        bool isPair;
    } cases[] = {
        {"example:8080", "example", 8080, true},
        {"[::1]:443", "[::1]", 443, true},
        {"host:000080", "host", 80, true},
        {"host:65535", "host", 65535, true},
        {"a/b:80", "a/b", 80, false},
        {"::1", "::1", -1, false},
        {"[::1]", "[::1]", -1, false},
        {"[::1", "[::1", -1, false},
        {"host", "host", -1, false},
        {"", nullptr, 0, false},
        {":80", nullptr, 0, false},
        {"host:", nullptr, 0, false},
        {"host:0", nullptr, 0, false},
        {"host:65536", nullptr, 0, false},
        {"host:123456", nullptr, 0, false},
        {"host:+80", nullptr, 0, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.text);
        const auto split = net::splitHostPort(test.text);
        ASSERT_EQ(bool(split), test.host != nullptr);
        if (split) {
            EXPECT_EQ(split->host, test.host);
            EXPECT_EQ(split->port, test.port);
        }
        const auto pair = net::parseHostPortPair(test.text);
        ASSERT_EQ(bool(pair), test.isPair);
        if (pair) {
            EXPECT_EQ(*pair, HostPortPair(test.host, uint16_t(test.port)));
        }
    }
}

}  // namespace
