#include "net/present_network.h"

#include <algorithm>
#include <functional>

#include "crypto/hash.h"
#include "host/network.h"
#include "log/log.h"
#include "socket/local_network.h"
#include "text/escaped_text.h"

namespace {

using Adapters = std::vector<host::Interface>;

// Of those adapters, in order.
std::vector<std::string> ownAddresses(const Adapters& adapters) {
    std::vector<std::string> addresses;
    for (const net::NetworkInterface& each :
         net::getNetworkInterfaces().value_or(std::vector<net::NetworkInterface>())) {
        if (std::ranges::count(adapters, each.name, &host::Interface::name) > 0)
            addresses.push_back(net::addressBytesToString(each.ipAddress));
    }
    std::ranges::sort(addresses);
    return addresses;
}

Adapters outwardAdapters() {
    auto adapters = host::interfaces();
    if (!adapters)
        return {};
    std::erase_if(*adapters, [](const host::Interface& adapter) { return adapter.internal; });
    return *std::move(adapters);
}

// Tunnels and the networks of virtual machines keep their addresses wherever the machine goes.
std::vector<std::string> addressesHere() {
    Adapters adapters = outwardAdapters();
    const auto leadsOn = [](const host::Interface& adapter) { return !adapter.gateways.empty(); };
    if (std::ranges::any_of(adapters, leadsOn))
        std::erase_if(adapters, std::not_fn(leadsOn));
    return ownAddresses(adapters);
}

}  // namespace

std::string computeNetworkFingerprint() {
    const std::string text = escapedVectorToText(ownAddresses(outwardAdapters()));
    LOG(HARLEN_CLIENT, DBG2) << "Current NICs are [" << text << "]";
    using crypto::hash::Algorithm;
    return crypto::hash::engine().digest(Algorithm::MD5, text.data(), text.size()).toHex();
}

std::string presentNetwork() {
    return escapedVectorToText(addressesHere());
}

bool isPresentNetwork(const std::string& network) {
    const std::vector<std::string> before = escapedTextToVector(network), now = addressesHere();
    return std::ranges::find_first_of(before, now) != before.end();
}

bool isNetworkThere() {
    const auto leadsAnywhere = [](const std::pair<host::Bytes, uint16_t>& address) {
        return !address.first.empty() && address.first[0] != 0xfe;  // fe80::1 is there before DHCP
    };
    const auto adapters = host::interfaces();
    return !adapters || std::ranges::any_of(*adapters, [&](const host::Interface& adapter) {
        return adapter.up && !adapter.loopback && !adapter.internal &&
               std::ranges::any_of(adapter.addresses, leadsAnywhere);
    });
}
