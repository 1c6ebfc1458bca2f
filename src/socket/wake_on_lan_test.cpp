#include "socket/wake_on_lan.h"

#include <gtest/gtest.h>

#include <memory>

#include "config/testing.h"
#include "host/test_network.h"
#include "host/testing.h"
#include "log/config.h"
#include "socket/udp_socket.h"

namespace {

const net::Bytes target = {0, 0x11, 0x22, 0x33, 0x44, 0x55};

std::string packetOf(const net::Bytes& address, const std::string& password = {}) {
    std::string packet(6, '\xff');
    for (int i = 0; i < 16; ++i)
        packet.append(address.begin(), address.end());
    return packet + password;
}

std::vector<std::string> receiveAll(CUDPSocket& socket) {
    std::vector<std::string> packets;
    char buffer[1000];
    std::string host;
    uint16_t port;
    while (const int size =
               socket.readUDP(buffer, sizeof buffer, host, port, {std::chrono::milliseconds(0)}))
        packets.emplace_back(buffer, size_t(size));
    return packets;
}

TEST(WakeOnLan, makesPackets) {
    EXPECT_EQ(net::generateMagicPacket(target, ""), packetOf(target));
    EXPECT_EQ(net::generateMagicPacket(target, "secret"), packetOf(target, "secret"));
    EXPECT_EQ(net::generateMagicPacket({0, 0x11, 0x22, 0x33, 0x44, 0x55, 6, 7}, ""),
              packetOf(target));
    EXPECT_EQ(net::generateMagicPacket({0, 0x11, 0x22, 0x33, 0x44}, ""), "");
    EXPECT_EQ(net::generateMagicPacket({}, ""), "");
}

TEST(WakeOnLan, reachesTheNetwork) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    network.ip("address add 10.0.0.5/20 dev eth0");
    network.ip("address add 10.1.0.5/16 dev eth0");
    std::unique_ptr<CUDPSocket> neighbour;
    network.atNeighbour([&] {
        network.ip("address add 10.0.0.6/20 dev eth0");
        network.ip("address add 10.1.0.6/16 dev eth0");
        neighbour = std::make_unique<CUDPSocket>(7);
    });

    net::sendWakeupMessage({target, {1, 2}, {}}, "");
    EXPECT_EQ(receiveAll(*neighbour), std::vector(2, packetOf(target)));

    const tavlo::Capture log(tavlo::Category::SOCK);
    net::sendWakeupMessage({target}, "secret");
    EXPECT_EQ(receiveAll(*neighbour), std::vector(2, packetOf(target, "secret")));
    EXPECT_TRUE(log.contains("destination[00:11:22:33:44:55] with password[*******]"));
    EXPECT_TRUE(log.contains("Sent 2 wake up packets successfully"));
    EXPECT_FALSE(log.contains("secret"));

    net::sendWakeupMessage({}, "");
    EXPECT_TRUE(log.contains("Was unable to send any wake up packets successfully"));
}

TEST(WakeOnLan, reachesTheNetworkWithIPv6) {
    const host::TestHost machine;
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    const TestSite site{{"IPV6", "1"}};
    network.ip("link add aaa0 type bridge");  // another one to which the packet could go
    network.ip("link set aaa0 up");
    network.ip("address add fd00:0:0:7::5/64 dev eth0 nodad");
    std::unique_ptr<CUDPSocket> neighbour;
    network.atNeighbour([&] {
        network.ip("address add fd00:0:0:7::6/64 dev eth0 nodad");
        neighbour = std::make_unique<CUDPSocket>(7, "::");
    });
    net::sendWakeupMessage({target}, "");
    EXPECT_EQ(receiveAll(*neighbour), std::vector(1, packetOf(target)));
}

}  // namespace
