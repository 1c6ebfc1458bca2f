#include "net/present_network.h"

#include <algorithm>

#include "crypto/hash.h"
#include "host/network.h"
#include "log/log.h"
#include "socket/local_network.h"
#include "text/escaped_text.h"

std::string computeNetworkFingerprint() {
    const auto adapters = host::interfaces();
    const auto isInternal = [&](const std::string& name) {
        return adapters && std::ranges::any_of(*adapters, [&](const host::Interface& adapter) {
                   return adapter.internal && adapter.name == name;
               });
    };
    std::vector<std::string> addresses;
    for (const net::NetworkInterface& each :
         net::getNetworkInterfaces().value_or(std::vector<net::NetworkInterface>())) {
        if (!isInternal(each.name))
            addresses.push_back(net::addressBytesToString(each.ipAddress));
    }
    std::ranges::sort(addresses);
    const std::string text = escapedVectorToText(addresses);
    LOG(HARLEN_CLIENT, DBG2) << "Current NICs are [" << text << "]";
    using crypto::hash::Algorithm;
    return crypto::hash::engine().digest(Algorithm::MD5, text.data(), text.size()).toHex();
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
