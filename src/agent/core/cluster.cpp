#include "agent/core/cluster.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <random>
#include <ranges>
#include <set>
#include <stdexcept>

#include "dato/ar/unarchiver.h"
#include "log/log.h"
#include "net/fennor_connection_factory.h"
#include "runtime/clocks.h"
#include "runtime/thread.h"
#include "socket/service_name.h"
#include "text/strings.h"

namespace harlen {
namespace {

using Nodes = HarlenClientSettings::Nodes;

// Where appliances listen unless something else is said. A host without a port can't be reached.
constexpr std::string_view defaultPort = "443";

class AddressList {
public:
    explicit AddressList(const Nodes& nodes) : m_nodes(nodes) {}

    void add(const char* label, const RClusterNodeInfo& node) {
        add(label, node.canonicalHostname + ":" + std::to_string(node.port), node.isEnabled);
    }
    // An address that is none of the nodes counts as enabled.
    void add(const char* label, const std::string& host, const std::string& port) {
        const auto node = std::ranges::find_if(m_nodes, [&](const RClusterNodeInfo& other) {
            return other.canonicalHostname == host && std::to_string(other.port) == port;
        });
        add(label, host + ":" + port, node == m_nodes.end() || node->isEnabled);
    }

    std::vector<std::string> all() && {
        std::ranges::move(m_disabled, std::back_inserter(m_enabled));
        return std::move(m_enabled);
    }

private:
    void add(const char* label, const std::string& address, bool isEnabled) {
        auto& addresses = isEnabled ? m_enabled : m_disabled;
        if (std::ranges::find(addresses, address) != addresses.end())
            return;
        addresses.push_back(address);
        LOG(HARLEN_CLIENT, DBG1) << label << " " << address << " added to cluster node addresses";
    }

    const Nodes& m_nodes;
    std::vector<std::string> m_enabled;
    std::vector<std::string> m_disabled;
};

void logDamage(const dato::ar::UnarchiveError& error) {
    LOG(HARLEN_CLIENT, ERROR) << "the stored cluster nodes are damaged -- " << error.what();
}

template <class Reader>
auto readable(Reader read) -> decltype(read()) {
    try {
        return read();
    } catch (const dato::ar::UnarchiveError& error) {
        logDamage(error);
        return {};
    }
}

using Names = std::set<std::string, IgnoreCase>;

// Of the appliances that settings name.
Names knownNames(const Nodes& nodes) {
    Names names;
    for (const RClusterNodeInfo& node : nodes)
        names.insert(node.canonicalHostname);
    for (const std::string& host : getSiteHosts()) {
        if (const auto address = net::parseHostPortPair(host))
            names.insert(address->host());
    }
    return names;
}

// "_harlen._tcp.example.com" is a service of "example.com", and so is what lies below that.
bool isInDomainOf(const CNetworkServiceName& service, const std::string& host) {
    std::string domain = toLower(service.toString());
    domain.erase(0, domain.find('.', domain.find('.') + 1));
    while (domain.ends_with('.'))
        domain.pop_back();
    return ("." + toLower(host)).ends_with(domain);
}

// Silent DNS servers would hold the service up for half a minute.
auto resolve(const CNetworkServiceName& service) {
    constexpr int most = 20;  // one that answers by TCP may never finish
    static std::atomic<int> unanswered = 0;
    if (unanswered >= most)
        throw std::runtime_error("too many questions are unanswered");
    const auto targets = std::make_shared<decltype(service.resolve())>();
    CThread thread;
    ++unanswered;
    thread.start("srv_record", [targets, service] {
        *targets = service.resolve();
        --unanswered;
    });
    if (thread.wait({std::chrono::seconds(5)}))
        return std::move(*targets);
    thread.abandon();
    throw std::runtime_error("no answer in time");
}

// Whoever answers for DNS chooses the targets, and an appliance has to prove no more than that it
// is the one that was chosen. So they have to be among those that we would trust anyway.
void addServiceTargets(AddressList& addresses, const std::string& name, const Names& known) {
    constexpr int mostUnknown = 20;  // each is tried before the appliances that settings name
    try {
        const CNetworkServiceName service(name);
        int unknown = 0;
        std::vector<std::string> strangers;
        for (const auto& targets : std::views::values(resolve(service))) {
            for (const net::HostPortPair& target : targets) {
                if (known.contains(target.host()) ||
                    (isInDomainOf(service, target.host()) && ++unknown <= mostUnknown))
                    addresses.add("SRV Address", target.host(), std::to_string(target.port()));
                else
                    strangers.push_back(target.ToString());
            }
        }
        if (!strangers.empty())
            LOG(HARLEN_CLIENT, WARNING)
                << "left out " << strangers.size() << " targets of " << service.toString()
                << " as nobody vouches for them, such as " << strangers.front();
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception in SRV record handling -- " << error.what()
                                  << " -- falling back to random";
    }
}

void sortByTimezone(Nodes& nodes, std::mt19937& random) {
    sortClusterNodesByTimezone(nodes, clocks::utcOffsetSeconds());
    for (auto begin = nodes.begin(); begin != nodes.end();) {
        const auto end = std::find_if(begin, nodes.end(), [&](const RClusterNodeInfo& node) {
            return node.timezoneOffset != begin->timezoneOffset;
        });
        std::shuffle(begin, end, random);
        begin = end;
    }
}

std::vector<std::string> buildClusterNodesAddressesToConnect(const HarlenClientSettings& settings) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::buildClusterNodesAddressesToConnect");
    Nodes nodes = readable([&] { return settings.clusterNodes(); });
    if (nodes.empty())
        return {};

    AddressList addresses(nodes);
    Names known = knownNames(nodes);
    if (const auto preferred = readable([&] { return settings.clusterPreferredNode(); })) {
        addresses.add("Cluster preferred node", *preferred);
        known.insert(preferred->canonicalHostname);
    }

    const std::string method = settings.clusterNodesChooseMethod();
    auto options = settings.clusterNodesOptions();
    const std::string& host = options["hostname"];
    std::string& port = options["port"];
    if (port.empty())
        port = defaultPort;
    if (!host.empty()) {
        if (method == "a_record")
            addresses.add("A Record Address", host, port);
        else if (method == "anycast")
            addresses.add("Any Cast Address", host, port);
    }
    if (method == "srv_record")
        addServiceTargets(addresses, host, known);

    std::mt19937 random{std::random_device{}()};
    if (method == "timezone_offset")
        sortByTimezone(nodes, random);
    else
        std::ranges::shuffle(nodes, random);
    for (const RClusterNodeInfo& node : nodes)
        addresses.add("Cluster node", node);
    return std::move(addresses).all();
}

}  // namespace

Cluster::Cluster(HarlenClientSettings& settings)
    : m_settings(settings), m_addresses(buildClusterNodesAddressesToConnect(settings)) {}

bool Cluster::configure(const wire::HarlenClientConfig& config) {
    if (!*config.isClusteringSupported) {
        LOG(HARLEN_CLIENT, INFO) << "Writing non-clustered configuration.";
        m_isThresholdExceeded = false;
        store({});
        setAddresses({});
        return false;
    }

    LOG(HARLEN_CLIENT, INFO) << "Writing clustered configuration.";
    if (config.serverConnectionThreshold.isSet() && config.serverConnectionCount.isSet())
        m_isThresholdExceeded = *config.serverConnectionThreshold < *config.serverConnectionCount;
    if (!config.clusterNodes.isSet() || !config.clusterNodesChooseMethod.isSet() ||
        !config.clusterNodesOptions.isSet())
        return false;
    const bool changed = isNews(config);
    store(config);
    if (changed)
        setAddresses(buildClusterNodesAddressesToConnect(m_settings));
    return changed;
}

// Which nodes there are and which of them are enabled counts, not what else is known of them.
bool Cluster::isNews(const wire::HarlenClientConfig& config) const {
    if (m_settings.clusterNodesChooseMethod() != *config.clusterNodesChooseMethod) {
        LOG(HARLEN_CLIENT, DBG1) << "Cluster nodes choose method updated";
        return true;
    }
    if (m_settings.clusterNodesOptions() != *config.clusterNodesOptions) {
        LOG(HARLEN_CLIENT, DBG1) << "Cluster nodes choose options updated";
        return true;
    }
    try {
        return !std::ranges::equal(m_settings.clusterNodes(), *config.clusterNodes,
                                   [](const RClusterNodeInfo& a, const RClusterNodeInfo& b) {
                                       return a.nodeID == b.nodeID && a.isEnabled == b.isEnabled;
                                   });
    } catch (const dato::ar::UnarchiveError& error) {
        logDamage(error);
        return true;
    }
}

void Cluster::store(const wire::HarlenClientConfig& config) {
    m_settings.setClusterNodes(*config.clusterNodes);
    m_settings.setClusterNodesChooseMethod(*config.clusterNodesChooseMethod);
    m_settings.setClusterNodesOptions(*config.clusterNodesOptions);
    m_settings.setClusterPreferredNode(*config.clusterPreferredNode);
}

bool Cluster::isGoodChoice(const std::string& host) const {
    const std::vector<std::string> all = addresses();
    if (all.empty() || host == all.front())
        return true;
    return m_settings.clusterNodesChooseMethod() == "random" &&
           std::ranges::find(all, host) != all.end();
}

std::vector<std::string> Cluster::addresses() const {
    const std::lock_guard lock(m_mutex);
    return m_addresses;
}

void Cluster::setAddresses(std::vector<std::string> addresses) {
    const std::lock_guard lock(m_mutex);
    m_addresses = std::move(addresses);
}

}  // namespace harlen
