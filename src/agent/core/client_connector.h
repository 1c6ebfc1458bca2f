#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "config/config_db.h"

// Decides when an agent connects to the appliance, looks for proxies again, or starts afresh.
//
// Thousands of agents share one appliance. Each connects on a grid of its own: the period follows
// from how many agents there are and how many connections a second the appliance takes, the phase
// is random. What was decided lies in a section of the store, so it holds after a restart.
//
// For one thread.
class CClientConnector {
public:
    CClientConnector(AConfigDB& store, const std::string& section);

    enum Decision { Wait = 0, Connect = 1, DetectProxy = 2, Respawn = 3 };
    // What is due now.
    Decision Decide();

    struct Policy {
        uint64_t clientCount;
        uint64_t minReconnectDelay;
        uint64_t connectionsPerSecond;  // that the appliance takes from all agents
        uint64_t respawnInterval;       // minutes
        uint64_t proxyDetectInterval;   // minutes
        uint64_t nodesCount;
    };
    // Another policy than before begins with a connection.
    void Configure(const Policy& policy);

    // Connects less often for so long, at most an hour; each call within that time halves the rate
    // again.
    void SlowDown(unsigned seconds);

    // Lets the next moment of the grid be the next one to connect, whatever was due before.
    void CalcReconnectTimestamp();

private:
    int64_t time(std::string_view key);  // 0: none
    void setTime(std::string_view key, int64_t time);
    bool isDue(std::string_view key, int64_t longestWait);

    int reconnectPeriod();
    int64_t proxyDetectSeconds();
    void CalcProxyDetectTimestamp();
    void CalcRespawnTimestamp();

    const std::unique_ptr<AConfigDB> m_store;
    int64_t m_respawnTimestamp = 0;  // monotonic; 0: not known yet
};
