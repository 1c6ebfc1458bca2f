#include "net/present_network.h"

#include <gtest/gtest.h>

#include "host/test_network.h"
#include "host/testing.h"

using nlohmann::json;

namespace {

TEST(PresentNetwork, isKnownByItsAddressesAlone) {
    host::TestHost machine;
    const auto fingerprint = [&](const std::vector<std::string>& addresses) {
        json interfaces;
        for (const std::string& address : addresses)
            interfaces.push_back({{"name", "eth" + std::to_string(interfaces.size())},
                                  {"addresses", {address + "/24"}}});
        machine.set({{"interfaces", interfaces}});
        return computeNetworkFingerprint();
    };
    const std::string first = fingerprint({"10.0.0.5", "192.168.1.7"});
    EXPECT_EQ(first, "d840a6520f3677a22e914aaf7611f476");
    EXPECT_EQ(fingerprint({"192.168.1.7", "10.0.0.5"}), first);
    EXPECT_NE(fingerprint({"10.0.0.5"}), first);
}

TEST(PresentNetwork, isTheSameUntilTheMachineLeavesIt) {
    host::TestHost machine;
    const json tunnel = {{"name", "tun0"}, {"addresses", {"10.8.0.2/24"}}, {"gateway", "10.8.0.1"}};
    const auto adapter = [](const char* name, const char* address, const char* gatewayHardware) {
        return json{{"name", name},
                    {"hardware", "02:00:00:00:00:05"},
                    {"addresses", {address}},
                    {"gateway", "192.168.0.1"},
                    {"gatewayHardware", gatewayHardware}};
    };
    const char* const router = "02:00:00:00:00:01";
    const char* const stranger = "02:00:00:00:00:02";
    const json home = adapter("wlan0", "192.168.0.94/24", router);
    machine.set({{"interfaces", {home, tunnel}}});
    const std::string network = presentNetwork();
    const std::pair<json, bool> cases[] = {
        {json::array({adapter("wlan0", "192.168.0.95/24", router)}), true},
        {{adapter("eth0", "192.168.0.7/24", stranger), home}, true},
        // Most routers give a machine the same address as others of their kind.
        {{adapter("wlan0", "192.168.0.94/24", stranger), tunnel}, false},
        {json::array({tunnel}), false},
        {json::array(), false},
    };
    for (const auto& [interfaces, isSame] : cases) {
        machine.set({{"interfaces", interfaces}});
        EXPECT_EQ(isPresentNetwork(network), isSame) << interfaces;
    }
}

TEST(PresentNetwork, isKnownByItsAddressesWhereNoGatewayIs) {
    host::TestHost machine;
    const auto moveTo = [&](const char* address) {
        machine.set({{"interfaces", {{{"name", "wwan0"}, {"addresses", {address}}}}}});
    };
    moveTo("10.0.0.5/24");
    const std::string network = presentNetwork();
    EXPECT_TRUE(isPresentNetwork(network));
    moveTo("10.0.0.6/24");
    EXPECT_FALSE(isPresentNetwork(network));
}

// Soon after the machine's arrival the system has sent nothing to it yet.
TEST(PresentNetwork, isKnownByAGatewayThatNobodyHasTalkedTo) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("address add 10.0.0.5/24 dev eth0");
    network.ip("address add fd00::5/64 dev eth0 nodad");
    network.atNeighbour([&] {
        network.ip("address add 10.0.0.1/24 dev eth0");
        network.ip("address add fe80::1/64 dev eth0 nodad");
    });
    const std::string withoutGateway = presentNetwork();
    for (const std::string route :
         {"-4 route add default via 10.0.0.1", "-6 route add default via fe80::1 dev eth0"}) {
        network.ip(route);
        const std::string here = presentNetwork();
        EXPECT_NE(here, withoutGateway) << route;
        network.ip("neighbour flush dev eth0");
        EXPECT_EQ(presentNetwork(), here) << route;
        EXPECT_TRUE(isPresentNetwork(here)) << route;
        network.ip(route.substr(0, 3) + "route delete default");
    }
}

TEST(PresentNetwork, isThereWhenAnAddressLeadsSomewhere) {
    host::TestHost machine;
    for (const auto& [address, isThere] :
         {std::pair("10.0.0.5/24", true), std::pair("fe80::1/64", false)}) {
        machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {address}}}}}});
        EXPECT_EQ(isNetworkThere(), isThere) << address;
    }
}

TEST(PresentNetwork, doesntCountWhatContainersHaveAmongThemselves) {
    host::TestHost machine;
    machine.set({{"interfaces", json::array()}});
    const std::string nothing = computeNetworkFingerprint();
    machine.set({{"interfaces",
                  {{{"name", "br0"}, {"internal", true}, {"addresses", {"172.18.0.1/16"}}}}}});
    EXPECT_FALSE(isNetworkThere());
    EXPECT_EQ(computeNetworkFingerprint(), nothing);
}

}  // namespace
