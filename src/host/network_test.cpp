#include "host/network.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "host/test_network.h"
#include "host/testing.h"

using host::Error;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

constexpr host::Wait aSecond{std::chrono::seconds(1)};

host::Interface named(const std::string& name) {
    const auto all = host::interfaces();
    const auto found = std::ranges::find(*all, name, &host::Interface::name);
    return found == all->end() ? host::Interface() : *found;
}

TEST(Network, listsInterfaces) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("link set eth0 address 02:00:00:00:00:01");
    network.ip("address add 10.0.0.5/20 dev eth0");
    network.ip("address add 10.1.0.5 peer 10.1.0.6 dev eth0");
    network.ip("address add fd00::5/64 dev eth0 nodad");
    network.ip("route add default via 10.0.0.1");
    network.ip("route add 10.9.0.0/16 via 10.0.0.9");

    const host::Interface loopback = named("lo"), cable = named("eth0");
    EXPECT_TRUE(loopback.up && loopback.loopback);
    EXPECT_THAT(loopback.addresses, Contains(Pair(host::Bytes{127, 0, 0, 1}, 8)));
    EXPECT_TRUE(cable.up && !cable.loopback);
    EXPECT_THAT(cable.hardware, ElementsAre(2, 0, 0, 0, 0, 1));
    EXPECT_THAT(cable.addresses, Contains(Pair(host::Bytes{10, 0, 0, 5}, 20)));
    EXPECT_THAT(cable.addresses, Contains(Pair(host::Bytes{10, 1, 0, 5}, 32)));
    host::Bytes ipv6(16, 0);
    ipv6[0] = 0xfd;
    ipv6[15] = 5;
    EXPECT_THAT(cable.addresses, Contains(Pair(ipv6, 64)));
    EXPECT_THAT(cable.gateways, ElementsAre(host::Bytes{10, 0, 0, 1}));

    network.ip("link set eth0 down");
    EXPECT_FALSE(named("eth0").up);
}

TEST(Network, knowsEveryWayOut) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("link add wifi0 type ifb");
    network.ip("address add 10.0.0.5/24 dev eth0");
    network.ip("address add 10.1.0.5/24 dev wifi0");
    network.ip("link set wifi0 up");
    network.ip("route add default nexthop via 10.0.0.1 dev eth0 nexthop via 10.1.0.1 dev wifi0");
    EXPECT_THAT(named("eth0").gateways, ElementsAre(host::Bytes{10, 0, 0, 1}));
    EXPECT_THAT(named("wifi0").gateways, ElementsAre(host::Bytes{10, 1, 0, 1}));
}

TEST(Network, tellsWhichBridgesLeadNowhere) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("link add br0 type bridge");
    network.ip("link add port0 type veth peer name inside0");
    network.ip("link set port0 master br0");
    network.ip("address add 172.18.0.1/16 dev br0");
    network.ip("link set br0 up");
    EXPECT_TRUE(named("br0").internal);
    EXPECT_FALSE(named("eth0").internal);

    network.ip("route add default via 172.18.0.2");
    EXPECT_FALSE(named("br0").internal);
    network.ip("route delete default");
    network.ip("link add cable0 type ifb");
    network.ip("link set cable0 master br0");
    EXPECT_FALSE(named("br0").internal);
}

TEST(Network, findsNeighbours) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("address add 10.0.0.5/20 dev eth0");
    network.ip("address add fd00::5/64 dev eth0 nodad");
    network.atNeighbour([&] {
        network.ip("link set eth0 address 02:00:00:00:00:02");
        network.ip("address add 10.0.0.1/20 dev eth0");
        network.ip("address add fd00::1/64 dev eth0 nodad");
    });
    host::Bytes ipv6(16, 0);
    ipv6[0] = 0xfd;
    ipv6[15] = 1;
    for (const host::Bytes& neighbour : {host::Bytes{10, 0, 0, 1}, ipv6}) {
        const auto found = host::hardwareAddressOf(neighbour, "eth0", aSecond);
        ASSERT_TRUE(found);
        EXPECT_THAT(*found, ElementsAre(2, 0, 0, 0, 0, 2));
    }
    EXPECT_EQ(host::hardwareAddressOf({10, 0, 0, 2}, "eth0", aSecond).code(), Error::TimedOut);
}

// A cable beside Wi-Fi: the system sends by one of them unless it is told.
TEST(Network, findsANeighbourBehindEachInterface) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    const host::Descriptor own(open("/proc/thread-self/ns/net", O_RDONLY));
    network.atNeighbour([&] {
        network.ip("link add br0 type bridge");
        network.ip("link add port1 type veth peer name wlan0 netns /proc/" +
                   std::to_string(getpid()) + "/fd/" + std::to_string(own.get()));
        for (const std::string port : {"eth0", "port1"})
            network.ip("link set " + port + " up master br0");
        network.ip("address add 10.0.0.1/24 dev br0");
        network.ip("link set br0 up");
    });
    network.ip("link set wlan0 up");
    network.ip("address add 10.0.0.5/24 dev eth0");
    network.ip("address add 10.0.0.6/24 dev wlan0");
    for (const char* const interface : {"eth0", "wlan0"})
        EXPECT_TRUE(host::hardwareAddressOf({10, 0, 0, 1}, interface, aSecond)) << interface;
}

TEST(Network, canBeSet) {
    host::TestHost machine;
    machine.set({{"interfaces",
                  {{{"name", "eth7"},
                    {"hardware", "02:00:00:00:00:01"},
                    {"addresses", {"10.0.0.5/20", "fd00::5/64"}},
                    {"gateway", "10.0.0.1"},
                    {"gatewayHardware", "02:00:00:00:00:02"}}}}});
    const host::Interface interface = named("eth7");
    EXPECT_THAT(interface.hardware, ElementsAre(2, 0, 0, 0, 0, 1));
    ASSERT_EQ(interface.addresses.size(), 2u);
    EXPECT_THAT(interface.addresses[0], Pair(host::Bytes{10, 0, 0, 5}, 20));
    EXPECT_EQ(interface.addresses[1].first.size(), 16u);
    EXPECT_THAT(interface.gateways, ElementsAre(host::Bytes{10, 0, 0, 1}));
    EXPECT_THAT(*host::hardwareAddressOf({10, 0, 0, 1}, "eth7", aSecond),
                ElementsAre(2, 0, 0, 0, 0, 2));
    EXPECT_EQ(host::hardwareAddressOf({10, 0, 0, 1}, "eth8", aSecond).code(), Error::TimedOut);

    machine.set({{"interfaces", nlohmann::json::array()}});
    EXPECT_THAT(*host::interfaces(), IsEmpty());
    machine.set({{"interfaces", {{{"name", "eth7"}, {"addresses", {"10.0.0.5"}}}}}});
    EXPECT_THROW((void)host::interfaces(), std::runtime_error);
}

}  // namespace
