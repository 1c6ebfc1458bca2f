#include "socket/local_network.h"

#include <algorithm>
#include <set>

#include "host/machine.h"
#include "host/network.h"
#include "log/log.h"

using namespace std::chrono_literals;

namespace net {

namespace {

bool isIPv4(const Bytes& address) {
    return address.size() == 4;
}

bool isLinkLocal(const Bytes& ipv6) {
    return ipv6[0] == 0xfe && (ipv6[1] & 0xc0) == 0x80;
}

// The address with all bits behind the prefix set.
Bytes broadcastOf(Bytes ipv4, uint16_t prefixLength) {
    const Bytes mask = maskFromPrefix(prefixLength);
    std::ranges::transform(ipv4, mask, ipv4.begin(),
                           [](uint8_t byte, uint8_t bits) { return uint8_t(byte | ~bits); });
    return ipv4;
}

void addAddress(std::vector<NetworkInterface>& list, const host::Interface& adapter,
                const Bytes& address, uint16_t prefixLength) {
    if (!isIPv4(address) && !isIPv6Enabled())
        return;
    const std::string text = addressBytesToString(address);
    LOG(SOCK, DBG2) << "Found interface [" << adapter.name << "]";
    LOG(SOCK, DBG3) << "Found ip address [" << text << "] with MAC ["
                    << formatMacAddress(adapter.hardware) << "]";
    if (prefixLength == 0) {
        LOG(SOCK, WARNING) << "failed to find prefix for address";
        return;
    }

    NetworkInterface record;
    record.name = adapter.name;
    record.ipAddress = address;
    record.prefixLength = prefixLength;
    record.hardwareAddress = adapter.hardware;
    if (isIPv4(address)) {
        record.broadcastAddress = broadcastOf(address, prefixLength);
    } else if (isLinkLocal(address)) {
        LOG(SOCK, DBG3) << "Skipping this IP address because it is a link-local address";
        return;
    } else {
        record.broadcastAddress = {0xff, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    }
    extractSubnetAddress(record);
    if (record.subnetAddress[0] == 0 && record.subnetAddress[1] == 0) {
        LOG(SOCK, DBG3) << "Skipping this IP address because of an empty subnet address";
        return;
    }
    LOG(SOCK, DBG3) << "Successfully enumerated [" << record.name << ":" << text << "]!";
    list.push_back(std::move(record));
}

// Gives the gateway to all addresses of the adapter that have none yet, if it answers.
void askGateway(const Bytes& gateway, const std::string& adapter, const host::Waiting& waiting,
                std::vector<NetworkInterface>& interfaces) {
    std::vector<NetworkInterface*> behindIt;
    for (NetworkInterface& each : interfaces) {
        if (each.name == adapter && each.ipAddress.size() == gateway.size() &&
            each.gatewayAddress.empty())
            behindIt.push_back(&each);
    }
    if (behindIt.empty())
        return;
    LOG(SOCK, DBG3) << "Found gateway with IP [" << addressBytesToString(gateway)
                    << "] and subnet [" << addressBytesToString(behindIt[0]->subnetAddress) << "]";
    const auto hardware = host::hardwareAddressOf(gateway, adapter, waiting);
    if (!hardware) {
        LOG(SOCK, WARNING) << "failed to resolve gateway's hwaddr: " << hardware.code();
        return;
    }
    LOG(SOCK, DBG3) << "Found gateway MAC [" << formatMacAddress(*hardware) << "]";
    for (NetworkInterface* each : behindIt) {
        each->gatewayAddress = gateway;
        each->gatewayHardwareAddress = *hardware;
    }
}

// A host of containers has dozens of addresses that lead nowhere, so only news are told.
void logMissingGateways(const std::vector<NetworkInterface>& interfaces) {
    static std::mutex& mutex = *new std::mutex;
    static auto& known = *new std::set<std::string>;
    std::set<std::string> missing;
    for (const NetworkInterface& each : interfaces) {
        if (each.gatewayAddress.empty())
            missing.insert(each.name + ":" + addressBytesToString(each.ipAddress));
    }
    const std::lock_guard lock(mutex);
    for (const std::string& address : missing) {
        if (!known.contains(address))
            LOG(SOCK, NOTICE) << "Failed to find all gateway information for IP [" << address
                              << "].";
    }
    known = std::move(missing);
}

}  // namespace

std::optional<std::vector<NetworkInterface>> getNetworkInterfaces() {
    const auto adapters = host::interfaces();
    if (!adapters) {
        LOG(SOCK, ERROR) << "GetAdaptersAddresses failed: " << adapters.code();
        return std::nullopt;
    }
    std::vector<NetworkInterface> list;
    const auto add = [&](bool withDisconnected) {
        for (const host::Interface& adapter : *adapters) {
            if (adapter.loopback || !(adapter.up || withDisconnected))
                continue;
            for (const auto& [address, prefixLength] : adapter.addresses)
                addAddress(list, adapter, address, prefixLength);
        }
    };
    add(false);
    // A machine without a cable still has its addresses.
    if (list.empty())
        add(true);
    return list;
}

void findGateways(std::vector<NetworkInterface>& interfaces) {
    auto adapters = host::interfaces();
    if (!adapters)
        return;
    // The other end of a tunnel has no such address.
    std::erase_if(*adapters,
                  [](const auto& adapter) { return adapter.hardware.size() != macSize; });
    for (const host::Interface& adapter : *adapters) {
        for (const Bytes& gateway : adapter.gateways) [[maybe_unused]]
            const auto asked = host::hardwareAddressOf(gateway, adapter.name, host::Wait{0s});
    }
    const host::Waiting waiting(host::Wait{1s});
    for (const host::Interface& adapter : *adapters) {
        for (const Bytes& gateway : adapter.gateways)
            askGateway(gateway, adapter.name, waiting, interfaces);
    }
    logMissingGateways(interfaces);
}

bool LocalAddressCache::contains(const Bytes& address) {
    const std::lock_guard lock(m_mutex);
    if (m_addresses.empty()) {
        const auto interfaces = getNetworkInterfaces();
        if (!interfaces)
            LOG(NETSCAN, ERROR) << "Failed to enumerate local IP addresses";
        for (const auto& each : interfaces.value_or(std::vector<NetworkInterface>())) {
            if (isIPv4(each.ipAddress))
                m_addresses.push_back(each.ipAddress);
        }
    }
    return std::ranges::find(m_addresses, address) != m_addresses.end();
}

void LocalAddressCache::refresh() {
    const std::lock_guard lock(m_mutex);
    m_addresses.clear();
}

bool isLocalComputerName(std::string_view name) {
    return host::isComputerName(name);
}

}  // namespace net
