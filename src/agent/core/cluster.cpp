#include "agent/core/cluster.h"

#include <algorithm>
#include <future>
#include <optional>
#include <random>
#include <set>
#include <stdexcept>
#include <tuple>
#include <utility>

#include "config/site_settings.h"
#include "dato/ar/archive_text.h"
#include "dato/ar/unarchiver.h"
#include "host/aside.h"
#include "log/log.h"
#include "net/fennor_connection_factory.h"
#include "runtime/clocks.h"
#include "socket/service_name.h"
#include "text/escaped_text.h"
#include "text/strings.h"

namespace harlen {
namespace {

using Nodes = HarlenClientSettings::Nodes;

// Where appliances listen unless something else is said. A host without a port can't be reached.
constexpr std::string_view defaultPort = "443";

std::string addressOf(const RClusterNodeInfo& node) {
    return node.canonicalHostname + ":" + std::to_string(node.port);
}

// Appliances in the order in which they are added, but those of equal rank by their distance.
class Draw {
public:
    explicit Draw(const Nodes& nodes) : m_nodes(nodes) {}

    // An address that is none of the nodes counts as enabled.
    void add(const char* label, const std::string& address, int64_t distance = 0) {
        const auto node = std::ranges::find(m_nodes, address, addressOf);
        const bool isEnabled = node == m_nodes.end() || node->isEnabled;
        if (add({{address, isEnabled ? Appliance::Node : Appliance::Off}, m_rank, distance}))
            LOG(HARLEN_CLIENT, DBG1)
                << label << " " << address << " added to cluster node addresses";
    }
    // Those that are added from here on suit the agent less.
    void beginNextRank() { ++m_rank; }

    // Among its equals the present one comes first.
    std::vector<Appliance> finish(const std::string& present) && {
        for (const std::string& host : getSiteHosts()) {
            if (net::parseHostPortPair(host))
                add({{host, Appliance::SiteHost}});
        }
        std::ranges::stable_sort(m_entries, {}, [&](const Entry& entry) {
            return std::tuple(entry.appliance.kind, entry.rank, entry.distance,
                              entry.appliance.host != present);
        });
        std::vector<Appliance> all;
        for (Entry& entry : m_entries)
            all.push_back(std::move(entry.appliance));
        return all;
    }

private:
    struct Entry {
        Appliance appliance;
        int rank = 0;
        int64_t distance = 0;
    };

    bool add(const Entry& entry) {
        const auto host = [](const Entry& other) { return other.appliance.host; };
        if (std::ranges::find(m_entries, entry.appliance.host, host) != m_entries.end())
            return false;
        m_entries.push_back(entry);
        return true;
    }

    const Nodes& m_nodes;
    std::vector<Entry> m_entries;
    int m_rank = 0;
};

// Nothing when what is stored is damaged.
template <class Reader>
auto readable(Reader read) -> std::optional<decltype(read())> {
    try {
        return read();
    } catch (const dato::ar::UnarchiveError& error) {
        LOG(HARLEN_CLIENT, ERROR) << "the stored cluster nodes are damaged -- " << error.what();
        return {};
    }
}

using Names = std::set<std::string, IgnoreCase>;

// Those that have come with an address that the company had before are of no use. Older builds
// haven't stored which one that was.
std::optional<Nodes> storedNodes(const HarlenClientSettings& settings) {
    const auto now = getSiteHosts(), then = escapedTextToVector(settings.clusterSiteHosts(), '/');
    if (!now.empty() && !then.empty() && !Names(then.begin(), then.end()).contains(now.front()))
        return Nodes();
    return readable([&] { return settings.clusterNodes(); });
}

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
    constexpr size_t most = 20;  // one that answers by TCP may never finish
    static auto& unanswered = *new std::vector<std::future<decltype(service.resolve())>>;
    std::erase_if(unanswered, [](const auto& question) { return host::isAnswered(question); });
    if (unanswered.size() >= most)
        throw std::runtime_error("too many questions are unanswered");
    auto question = host::callAside([service] { return service.resolve(); });
    if (auto targets = host::answerOf(question, host::Wait{std::chrono::seconds(5)}))
        return *std::move(targets);
    unanswered.push_back(std::move(question));
    throw std::runtime_error("no answer in time");
}

// Whoever answers for DNS chooses the targets, and an appliance has to prove no more than that it
// is the one that was chosen. So they have to be among those that we would trust anyway. Whether
// there was one.
bool addServiceTargets(Draw& draw, const std::string& name, const Names& known) {
    constexpr int mostUnknown = 20;  // each is tried before the appliances that settings name
    bool isAnyNamed = false;
    try {
        const CNetworkServiceName service(name);
        int unknown = 0;
        std::vector<std::string> strangers;
        for (const auto& [priority, targets] : resolve(service)) {
            for (const net::HostPortPair& target : targets) {
                if (known.contains(target.host()) ||
                    (isInDomainOf(service, target.host()) && ++unknown <= mostUnknown)) {
                    draw.add("SRV Address", target.ToString(), priority);
                    isAnyNamed = true;
                } else {
                    strangers.push_back(target.ToString());
                }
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
    return isAnyNamed;
}

// What can lead the agent elsewhere: neither the nodes' order nor who is their master.
std::set<std::string> essence(Nodes nodes) {
    std::set<std::string> texts;
    for (RClusterNodeInfo& node : nodes) {
        node.isMaster = false;
        texts.insert(node.toString());
    }
    return texts;
}

std::set<std::string> essence(const HarlenClientSettings::Node& node) {
    return essence(node ? Nodes{*node} : Nodes());
}

// Whether other appliances, or other ways to choose among them, may lead the agent elsewhere.
bool isNews(const HarlenClientSettings& settings, const wire::HarlenClientConfig& config) {
    if (settings.clusterNodesChooseMethod() != *config.clusterNodesChooseMethod) {
        LOG(HARLEN_CLIENT, DBG1) << "Cluster nodes choose method updated";
        return true;
    }
    if (settings.clusterNodesOptions() != *config.clusterNodesOptions) {
        LOG(HARLEN_CLIENT, DBG1) << "Cluster nodes choose options updated";
        return true;
    }
    const auto differ = [](const auto& stored, const auto& sent) {
        return !stored || essence(*stored) != essence(sent);
    };
    return differ(storedNodes(settings), *config.clusterNodes) ||
           differ(readable([&] { return settings.clusterPreferredNode(); }),
                  *config.clusterPreferredNode);
}

}  // namespace

bool storeCluster(HarlenClientSettings& settings, const wire::HarlenClientConfig& config) {
    const bool isClustered = *config.isClusteringSupported;
    LOG(HARLEN_CLIENT, INFO) << "Writing " << (isClustered ? "clustered" : "non-clustered")
                             << " configuration.";
    if (isClustered && !(config.clusterNodes.isSet() && config.clusterNodesChooseMethod.isSet() &&
                         config.clusterNodesOptions.isSet()))
        return false;
    const wire::HarlenClientConfig& cluster = isClustered ? config : wire::HarlenClientConfig();
    const bool areNews = isNews(settings, cluster);
    settings.setClusterNodes(*cluster.clusterNodes);
    settings.setClusterNodesChooseMethod(*cluster.clusterNodesChooseMethod);
    settings.setClusterNodesOptions(*cluster.clusterNodesOptions);
    settings.setClusterPreferredNode(*cluster.clusterPreferredNode);
    settings.setClusterSiteHosts(getSiteSetting("HOSTS"));
    return areNews;
}

Choice drawAppliances(const HarlenClientSettings& settings, const std::string& connectedTo) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::buildClusterNodesAddressesToConnect");
    Nodes nodes = storedNodes(settings).value_or(Nodes());
    Draw draw(nodes);
    if (nodes.empty())
        return {std::move(draw).finish(connectedTo)};

    std::ranges::shuffle(nodes, std::mt19937(std::random_device{}()));
    const auto preferredNode = [&] { return settings.clusterPreferredNode(); };
    if (const auto preferred = readable(preferredNode).value_or(std::nullopt)) {
        nodes.insert(nodes.begin(), *preferred);
        draw.add("Cluster preferred node", addressOf(*preferred));
    }

    draw.beginNextRank();
    const std::string method = settings.clusterNodesChooseMethod();
    auto options = settings.clusterNodesOptions();
    const std::string& host = options["hostname"];
    std::string& port = options["port"];
    if (port.empty())
        port = defaultPort;
    const bool isOpen = method == "srv_record" && !addServiceTargets(draw, host, knownNames(nodes));
    if (method == "a_record" && !host.empty())
        draw.add("A Record Address", host + ":" + port);
    else if (method == "anycast" && !host.empty())
        draw.add("Any Cast Address", host + ":" + port);

    draw.beginNextRank();
    const bool isNearestFirst = method == "timezone_offset";
    const int here = clocks::utcOffsetSeconds();
    for (const RClusterNodeInfo& node : nodes)
        draw.add("Cluster node", addressOf(node),
                 isNearestFirst ? timezoneDistance(node, here) : 0);
    return {std::move(draw).finish(connectedTo), isOpen};
}

}  // namespace harlen
