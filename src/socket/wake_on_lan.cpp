#include "socket/wake_on_lan.h"

#include "log/log.h"
#include "runtime/thread.h"
#include "socket/local_network.h"
#include "socket/udp_socket.h"

namespace net {

namespace {

// Whether it was sent.
bool broadcast(const std::string& packet, const NetworkInterface& interface) {
    constexpr uint16_t port = 7;
    std::string address = addressBytesToString(interface.broadcastAddress);
    LOG(SOCK, DBG1) << "Writing magic packet to interface [" << interface.name
                    << "] and broadcast address [" << address << "]";
    // With IPv6 all networks have the same one.
    if (interface.broadcastAddress.size() == 16)
        address += "%" + interface.name;
    try {
        CUDPSocket::sendUDP(address, port, packet, CUDPSocket::Broadcast);
        return true;
    } catch (const std::exception& error) {
        LOG(SOCK, ERROR) << "Failed to send magic packet -- " << error.what();
        return false;
    }
}

}  // namespace

std::string generateMagicPacket(const Bytes& hardwareAddress, const std::string& password) {
    TRACE(SOCK, DBG3, "net::generateMagicPacket");
    constexpr int repetitions = 16;
    if (hardwareAddress.size() < macSize) {
        LOG(SOCK, WARNING) << "Cannot generate magic packet for empty hardware address";
        return {};
    }
    std::string packet(macSize, '\xff');
    for (int i = 0; i < repetitions; ++i)
        packet.append(hardwareAddress.begin(), hardwareAddress.begin() + macSize);
    return packet + password;
}

void sendWakeupMessage(const std::vector<Bytes>& hardwareAddresses, const std::string& password) {
    TRACE(SOCK, DBG3, "net::sendWakeupMessage");
    const auto interfaces = getNetworkInterfaces();
    if (!interfaces) {
        LOG(SOCK, ERROR) << "Unable to enumerate network interfaces on current machine.";
        return;
    }
    int sent = 0;
    for (const Bytes& hardwareAddress : hardwareAddresses) {
        if (hardwareAddress.size() < macSize) {
            LOG(SOCK, DBG3) << "Found blank hardware address - skipping it.";
            continue;
        }
        LOG(SOCK, DBG1) << "Generating magic packet for destination["
                        << formatMacAddress(hardwareAddress) << "] with password["
                        << (password.empty() ? "<No Password>" : "*******") << "]";
        const std::string packet = generateMagicPacket(hardwareAddress, password);
        for (const NetworkInterface& interface : *interfaces) {
            if (!broadcast(packet, interface))
                continue;
            ++sent;
            if (!interruptibleSleep(std::chrono::milliseconds(10)))
                return;
        }
    }
    if (sent > 0)
        LOG(SOCK, DBG1) << "Sent " << sent << " wake up packets successfully";
    else
        LOG(SOCK, ERROR) << "Was unable to send any wake up packets successfully";
}

}  // namespace net
