#include "net/present_network.h"

#include <algorithm>
#include <functional>

#include "crypto/hash.h"
#include "host/network.h"
#include "log/log.h"
#include "socket/local_network.h"
#include "text/escaped_text.h"
#include "text/hex.h"

using namespace std::chrono_literals;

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

// The gateways with their hardware addresses, as others have the same address. The far end of a
// tunnel has none, and is there wherever the machine goes.
std::vector<std::string> gatewaysOf(const Adapters& adapters, const host::Waiting& waiting) {
    std::vector<std::string> gateways;
    for (const host::Interface& adapter : adapters) {
        if (!adapter.up || adapter.hardware.size() != net::macSize)
            continue;
        for (const host::Bytes& gateway : adapter.gateways) {
            const auto hardware = host::hardwareAddressOf(gateway, adapter.name, waiting);
            if (!hardware)
                continue;
            std::string both(gateway.begin(), gateway.end());
            both.append(hardware->begin(), hardware->end());
            gateways.push_back(toHex(both));
        }
    }
    return gateways;
}

std::vector<std::string> marksOfNetwork(std::chrono::milliseconds patience) {
    Adapters adapters = outwardAdapters();
    std::vector<std::string> gateways = gatewaysOf(adapters, host::Wait{0ms});
    if (gateways.empty() && patience > 0ms)  // all have been asked now
        gateways = gatewaysOf(adapters, host::Wait{patience});
    if (!gateways.empty())
        return gateways;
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

std::string presentNetwork(std::chrono::milliseconds patience) {
    return escapedVectorToText(marksOfNetwork(patience));
}

bool isPresentNetwork(const std::string& network) {
    const std::vector<std::string> before = escapedTextToVector(network), now = marksOfNetwork(0ms);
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
