#include "socket/service_name.h"

#include <limits>
#include <random>
#include <stdexcept>
#include <utility>

#include "host/network.h"
#include "log/log.h"
#include "text/strings.h"

CNetworkServiceName::CNetworkServiceName(const std::string& text) {
    const auto name = net::splitHostPort(trim(text));
    const std::vector<std::string> labels = splitAny(name ? name->host : "", ".");
    if (labels.size() < 3 || labels[0].size() < 2 || labels[0][0] != '_' ||
        (labels[1] != "_tcp" && labels[1] != "_udp") || labels[2].empty())
        throw std::runtime_error(
            "CNetworkServiceName::CNetworkServiceName -- invalid service hostname: '" + text + "'");
    m_name = name->host;
}

std::map<int, std::vector<net::HostPortPair>> CNetworkServiceName::resolve() const {
    LOG(SOCK_RESOLV, DBG1) << "resolving SRV record: " << m_name;
    const auto records = host::serviceRecords(m_name);
    if (!records) {
        LOG(SOCK_RESOLV, ERROR) << "failed to lookup SRV record: " << m_name << " -- "
                                << host::errorText(records.code());
        return {};
    }

    // Who arrives first when each comes at random, as often as its weight says. Those of weight 0
    // never do: they are for when the others fail.
    std::mt19937 random{std::random_device{}()};
    const auto arrivalOf = [&](uint16_t weight) {
        return weight ? std::exponential_distribution(double(weight))(random)
                      : std::numeric_limits<double>::infinity();
    };
    std::multimap<std::pair<int, double>, net::HostPortPair> sorted;
    for (const host::SrvRecord& record : *records) {
        const auto target =
            net::parseHostPortPair(record.target + ":" + std::to_string(record.port));
        if (!target)  // the domain doesn't offer the service, or no host can have that name
            continue;
        sorted.insert({{record.priority, arrivalOf(record.weight)}, *target});
    }
    std::map<int, std::vector<net::HostPortPair>> targets;
    for (const auto& [key, target] : sorted)
        targets[key.first].push_back(target);
    return targets;
}
