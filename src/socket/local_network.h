#pragma once

#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "socket/network_interface.h"

// Where this machine is in its networks.
namespace net {

// One entry for each address. IPv6 only when it is enabled, without those that are good for one
// cable only. None when the system doesn't tell, which is logged.
std::optional<std::vector<NetworkInterface>> getNetworkInterfaces();
// Adds their gateways, which they come without. It waits a second for those that don't answer.
void findGateways(std::vector<NetworkInterface>& interfaces);

// The IPv4 addresses of this machine, which it asks for once, and again when it is told to. Any
// thread may use it.
class LocalAddressCache {
public:
    bool contains(const Bytes& address);
    void refresh();

private:
    std::mutex m_mutex;
    std::vector<Bytes> m_addresses;
};

// In any letter case, without a domain.
bool isLocalComputerName(std::string_view name);

}  // namespace net
