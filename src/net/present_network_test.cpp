#include "net/present_network.h"

#include <gtest/gtest.h>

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
    const json tunnel = {{"name", "tun0"}, {"addresses", {"10.8.0.2/24"}}};
    const auto adapter = [](const char* name, const char* address) {
        return json{{"name", name}, {"addresses", {address}}, {"gateway", "10.0.0.1"}};
    };
    machine.set({{"interfaces", {adapter("wlan0", "10.0.0.5/24"), tunnel}}});
    const std::string network = presentNetwork();
    const std::pair<json, bool> cases[] = {
        {{adapter("eth0", "10.1.0.7/24"), adapter("wlan0", "10.0.0.5/24")}, true},
        {{adapter("wlan0", "10.0.0.6/24"), tunnel}, false},
        {json::array(), false},
    };
    for (const auto& [interfaces, isSame] : cases) {
        machine.set({{"interfaces", interfaces}});
        EXPECT_EQ(isPresentNetwork(network), isSame) << interfaces;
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
