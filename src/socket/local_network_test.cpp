#include "socket/local_network.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "config/testing.h"
#include "host/test_network.h"
#include "host/testing.h"
#include "log/config.h"

namespace {

using nlohmann::json;
using namespace std::chrono_literals;

class LocalNetwork : public testing::Test {
protected:
    // What is known of each address.
    std::vector<std::string> texts() {
        std::vector<std::string> texts;
        auto interfaces = net::getNetworkInterfaces();
        net::findGateways(*interfaces);
        for (const net::NetworkInterface& interface : *interfaces)
            texts.push_back(interface.toString());
        return texts;
    }

    host::TestHost m_machine;
};

TEST_F(LocalNetwork, describesEachAddress) {
    m_machine.set({{"interfaces",
                    {{{"name", "eth0"},
                      {"hardware", "02:00:00:00:00:01"},
                      {"addresses",
                       {"10.0.21.5/20", "fe80::5/64", "fd00::5/64", "fd00:0:0:7::5/64",
                        "10.7.0.5/32", "10.8.0.5/0"}},
                      {"gateway", "10.0.16.1"},
                      {"gatewayHardware", "02:00:00:00:00:02"}},
                     {{"name", "eth1"}, {"addresses", {"10.9.0.5/9"}}, {"gateway", "10.9.0.1"}}}}});
    std::vector<std::string> expected = {
        "gw_hw=02:00:00:00:00:02;gw_ip=10.0.16.1;ip_ad=10.0.21.5;ip_bc=10.0.31.255;"
        "ip_hw=02:00:00:00:00:01;ip_nm=eth0;ip_pf=20;ip_sn=10.0.16.0",
        "gw_hw=02:00:00:00:00:02;gw_ip=10.0.16.1;ip_ad=10.7.0.5;ip_bc=10.7.0.5;"
        "ip_hw=02:00:00:00:00:01;ip_nm=eth0;ip_pf=32;ip_sn=10.7.0.5",
        "gw_hw=;gw_ip=;ip_ad=10.9.0.5;ip_bc=10.127.255.255;ip_hw=;ip_nm=eth1;ip_pf=9;"
        "ip_sn=10.0.0.0",
    };
    EXPECT_EQ(texts(), expected);

    const TestSite site{{"IPV6", "1"}};
    expected.insert(expected.begin() + 1,
                    "gw_hw=;gw_ip=;ip_ad=fd00:0:0:7::5;ip_bc=ff02::1;ip_hw=02:00:00:00:00:01;"
                    "ip_nm=eth0;ip_pf=64;ip_sn=0007");
    EXPECT_EQ(texts(), expected);
}

TEST_F(LocalNetwork, knowsThisMachine) {
    m_machine.set({{"computerName", "PC7"}, {"interfaces", json::array()}});
    EXPECT_TRUE(net::isLocalComputerName("pc7"));
    EXPECT_FALSE(net::isLocalComputerName("pc7.example"));

    net::LocalAddressCache cache;
    EXPECT_FALSE(cache.contains({10, 0, 0, 5}));
    m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.5/20"}}}}}});
    EXPECT_TRUE(cache.contains({10, 0, 0, 5}));
    EXPECT_FALSE(cache.contains({10, 0, 0, 6}));
    m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.6/20"}}}}}});
    cache.refresh();
    EXPECT_TRUE(cache.contains({10, 0, 0, 6}));
    EXPECT_FALSE(cache.contains({10, 0, 0, 5}));
}

TEST_F(LocalNetwork, asksSilentGatewaysOnceAndTogether) {
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("address add 10.0.0.5/20 dev eth0");
    network.ip("address add 10.1.0.5/20 dev eth0");
    network.ip("route add default via 10.0.0.1");
    network.ip("route add default via 10.0.0.1 metric 7");
    const tavlo::Capture log(tavlo::Category::SOCK, tavlo::Level::NOTICE);
    const auto linesAbout = [&](std::string_view text) {
        return std::ranges::count_if(
            log.texts(), [&](const std::string& line) { return line.starts_with(text); });
    };
    EXPECT_EQ(texts().size(), 2u);
    EXPECT_EQ(linesAbout("failed to resolve gateway's hwaddr: 1460"), 1);
    EXPECT_EQ(linesAbout("Failed to find all gateway information"), 2);

    for (int i = 2; i < 9; ++i)
        network.ip("route add default via 10.0.0." + std::to_string(i) + " metric 2" +
                   std::to_string(i));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(texts().size(), 2u);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    EXPECT_EQ(linesAbout("Failed to find all gateway information"), 2) << "nothing new";
}

TEST_F(LocalNetwork, knowsItsAddressWithoutACable) {
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("address add 10.0.0.5/20 dev eth0");
    network.ip("link set eth0 down");
    EXPECT_TRUE(net::LocalAddressCache().contains({10, 0, 0, 5}));
}

}  // namespace
