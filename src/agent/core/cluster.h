#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "agent/common/settings.h"
#include "wire/harlen_client_config.h"

namespace harlen {

// The appliances that the agent may connect to when they work together as a cluster, and the order
// in which to try them.
//
// The enabled ones come first: the preferred node, then what a name leads to if the nodes are
// chosen by one, then all nodes. Those are in random order, so that the agents spread, or the
// nearest time zone comes first.
class Cluster {
public:
    // Begins with the nodes that the settings know, which may need a DNS server.
    explicit Cluster(HarlenClientSettings& settings);

    // True when there are other nodes now, or another way to choose among them.
    bool configure(const wire::HarlenClientConfig& config);

    // Whether an agent that is connected to this host may stay there.
    bool isGoodChoice(const std::string& host) const;

    // Any thread may ask these.
    std::vector<std::string> addresses() const;  // "host:port"
    // The node has too many agents, so this one should try another.
    bool isThresholdExceeded() const { return m_isThresholdExceeded; }

private:
    bool isNews(const wire::HarlenClientConfig& config) const;
    void store(const wire::HarlenClientConfig& config);
    void setAddresses(std::vector<std::string> addresses);

    HarlenClientSettings& m_settings;
    std::atomic<bool> m_isThresholdExceeded = false;
    mutable std::mutex m_mutex;
    std::vector<std::string> m_addresses;
};

}  // namespace harlen
