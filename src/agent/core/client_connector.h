#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "config/config_db.h"
#include "runtime/clocks.h"

// Decides when an agent connects to the appliance, looks for proxies again, or starts afresh.
//
// Thousands of agents share one appliance. Each connects on a grid of its own: the period follows
// from how many agents there are and how many connections a second the appliance takes, the phase
// is random. Configuration and slow-downs lie in a section of the store and hold after a restart;
// a process begins with a connection, unless the last one has kept its turn.
//
// For one thread.
class CClientConnector {
public:
    struct Moment {  // the present one, unless told otherwise
        int64_t wall = clocks::wallSeconds();
        int64_t monotonic = clocks::monotonicSeconds();
    };

    CClientConnector(AConfigDB& store, const std::string& section, const Moment& now);

    enum Decision { Wait = 0, Connect = 1, DetectProxy = 2, Respawn = 3 };
    // What is due now.
    Decision Decide(const Moment& now);
    // Until when it will say to wait, by the monotonic clock.
    int64_t nextDecision(const Moment& now);

    struct Policy {
        uint64_t clientCount;
        uint64_t minReconnectDelay;
        uint64_t connectionsPerSecond;  // that the appliance takes from all agents
        uint64_t respawnInterval;       // minutes
        uint64_t proxyDetectInterval;   // minutes
        uint64_t nodesCount;
    };
    // Begins with a connection, and with another phase.
    void Configure(const Policy& policy);

    // Connects less often for so long, at most an hour; each call within that time halves the rate
    // again.
    void SlowDown(unsigned seconds, const Moment& now);
    int slowness(const Moment& now);  // 2 when it connects half as often, and so on

    // Looks for proxies and starts afresh only when it is off for long, and is slow no more.
    void connected();

    // When to connect next, whatever was due before: at the next moment of the grid, at once, or at
    // random within some seconds.
    void CalcReconnectTimestamp(const Moment& now);
    void reconnectAtOnce() { m_reconnect = 0; }
    void reconnectSoon(const Moment& now);
    // Or when all who come back within those seconds have done so, unless the grid is as quick.
    void reconnectAfterOthers(const Moment& now);

    // Seconds to the next moment of the grid.
    int64_t untilTurn(const Moment& now);

    // Some seconds within a period of the grid.
    int64_t randomDelay(const Moment& now);

    // The process is about to start afresh, and so are thousands of others: the next one also waits
    // for the moment that is due now.
    void keepTurn(const Moment& now);
    bool hasKeptTurn() const { return m_hasKeptTurn; }

private:
    int64_t time(std::string_view key);  // 0: none
    void setTime(std::string_view key, int64_t time);
    bool isOver(std::string_view key, int64_t longestWait, const Moment& now);

    int reconnectPeriod(const Moment& now);
    int rushSeconds(const Moment& now);
    int64_t proxyDetectSeconds();
    void CalcProxyDetectTimestamp(const Moment& now);
    void CalcRespawnTimestamp(const Moment& now);

    const std::unique_ptr<AConfigDB> m_store;
    bool m_hasKeptTurn = false;

    // Monotonic seconds
    int64_t m_reconnect = 0;
    int64_t m_respawn = 0;  // 0: not known yet
};
