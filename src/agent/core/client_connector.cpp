#include "agent/core/client_connector.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

#include "log/log.h"
#include "runtime/clocks.h"
#include "text/strings.h"

namespace {

constexpr int hour = 3600;
constexpr int leastInterval = 15;  // minutes
constexpr int greatestFactor = 512;

constexpr std::string_view clientCount = "client_count";
constexpr std::string_view connectionsPerSecond = "average_connections_per_second";
constexpr std::string_view respawnInterval = "respawn_interval";
constexpr std::string_view proxyDetectInterval = "proxy_detect_interval";
constexpr std::string_view reconnectEpoch = "reconnect_epoch";
constexpr std::string_view reconnectTimestamp = "reconnect_timestamp";
constexpr std::string_view proxyDetectTimestamp = "proxy_detect_timestamp";
constexpr std::string_view slowStart = "slow_reconnect_start";
constexpr std::string_view slowEnd = "slow_reconnect_end";
constexpr std::string_view slowFactor = "slow_reconnect_factor";

int clamped(uint64_t value, int least) {
    return int(std::clamp<uint64_t>(value, least, std::numeric_limits<int>::max()));
}

int randomPhase() {
    return std::rand() % hour;
}

}  // namespace

CClientConnector::CClientConnector(AConfigDB& store, const std::string& section)
    : m_store(store.openSection(section)) {
    TRACE(NONE, DBG1, "CClientConnector::CClientConnector");
}

void CClientConnector::Configure(const Policy& policy) {
    m_respawnTimestamp = 0;
    setTime(proxyDetectTimestamp, 0);

    const std::pair<std::string_view, int> values[] = {
        {clientCount, clamped(policy.clientCount, 1)},
        {"min_reconnect_delay", clamped(policy.minReconnectDelay, 1)},
        {connectionsPerSecond, clamped(policy.connectionsPerSecond, 1)},
        {respawnInterval, clamped(policy.respawnInterval, leastInterval)},
        {proxyDetectInterval, clamped(policy.proxyDetectInterval, leastInterval)},
        {"nodes_count", clamped(policy.nodesCount, 1)},
    };
    if (std::ranges::all_of(values, [this](const auto& value) {
            return m_store->getInt(value.first) == value.second;
        }))
        return;
    LOGF(NONE, INFO, "Updating reconnect parameters\n");
    for (const auto& [key, value] : values)
        m_store->setInt(key, value);
    LOGF(NONE, INFO, "Invalidating timestamps\n");
    setTime(reconnectTimestamp, 0);
    m_store->setValue(reconnectEpoch, std::to_string(randomPhase()));
}

CClientConnector::Decision CClientConnector::Decide() {
    if (time(proxyDetectTimestamp) <= 0)
        CalcProxyDetectTimestamp();
    if (isDue(proxyDetectTimestamp, proxyDetectSeconds())) {
        LOGF(NONE, INFO, "Instructing client to Detect Proxy\n");
        CalcProxyDetectTimestamp();
        return DetectProxy;
    }

    if (m_respawnTimestamp == 0)
        CalcRespawnTimestamp();
    if (clocks::monotonicSeconds() >= m_respawnTimestamp) {
        LOGF(NONE, INFO, "Instructing client to Respawn\n");
        CalcRespawnTimestamp();
        return Respawn;
    }

    if (!isDue(reconnectTimestamp, reconnectPeriod()))
        return Wait;
    LOGF(NONE, INFO, "Instructing client to Connect\n");
    CalcReconnectTimestamp();
    return Connect;
}

void CClientConnector::SlowDown(unsigned seconds) {
    const int duration = int(std::min<unsigned>(seconds, hour));
    if (isDue(slowEnd, hour)) {
        LOGF(NONE, INFO, "Temporarily slowing down connection attempts for the next [%d] seconds\n",
             duration);
        setTime(slowStart, clocks::wallSeconds());
        m_store->setValue(slowFactor, "2");
    } else {
        LOGF(NONE, INFO, "Further slowing down connection attempts for the next [%d] seconds\n",
             duration);
        const int factor = std::min(m_store->getInt(slowFactor, 2), greatestFactor);
        m_store->setValue(slowFactor, std::to_string(std::min(2 * factor, greatestFactor)));
    }
    setTime(slowEnd, clocks::wallSeconds() + duration);
    CalcReconnectTimestamp();
}

int64_t CClientConnector::time(std::string_view key) {
    return stringToInt64(m_store->getValue(key));
}

void CClientConnector::setTime(std::string_view key, int64_t time) {
    m_store->setValue(key, time ? std::to_string(time) : "");
}

// A time further ahead than it can have been set comes from a clock that was wrong then.
bool CClientConnector::isDue(std::string_view key, int64_t longestWait) {
    const int64_t now = clocks::wallSeconds();
    const int64_t due = time(key);
    return due <= now || due > now + longestWait;
}

int64_t CClientConnector::proxyDetectSeconds() {
    return 60 * int64_t(std::max(m_store->getInt(proxyDetectInterval, 1440), leastInterval));
}

void CClientConnector::CalcProxyDetectTimestamp() {
    TRACE(NONE, DBG1, "CClientConnector::CalcProxyDetectTimestamp");
    const int64_t interval = proxyDetectSeconds();
    LOGF(NONE, INFO, "Next proxy detect in [%d] seconds\n", int(interval));
    setTime(proxyDetectTimestamp, clocks::wallSeconds() + interval);
}

void CClientConnector::CalcRespawnTimestamp() {
    const int64_t interval =
        60 * int64_t(std::max(m_store->getInt(respawnInterval, 60), leastInterval));
    LOGF(NONE, INFO, "Next respawn attempt in [%d] seconds\n", int(interval));
    m_respawnTimestamp = clocks::monotonicSeconds() + interval;
}

int CClientConnector::reconnectPeriod() {
    const int count = std::max(m_store->getInt(clientCount, 10000), 1000);
    int rate = std::max(m_store->getInt(connectionsPerSecond, 300), 1);
    if (!isDue(slowEnd, hour))
        rate = std::max(rate / std::clamp(m_store->getInt(slowFactor, 2), 1, greatestFactor), 1);
    return std::clamp(count / rate, 1, hour);
}

void CClientConnector::CalcReconnectTimestamp() {
    const int64_t now = clocks::wallSeconds();
    const int epoch = m_store->getInt(reconnectEpoch, randomPhase());
    const int period = reconnectPeriod();
    // Not (now - epoch), which is negative where the clock says 1970.
    const int64_t next = now + period - (now + period - epoch % period) % period;
    LOG(NONE, INFO) << "Next reconnect attempt at [" << next << "] which is in [" << next - now
                    << "] seconds.";
    setTime(reconnectTimestamp, next);
}
