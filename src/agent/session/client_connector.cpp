#include "agent/session/client_connector.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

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
    LOGF(NONE, INFO, "Updating reconnect parameters\n");
    m_store->setInt(clientCount, clamped(policy.clientCount, 1));
    m_store->setInt("min_reconnect_delay", clamped(policy.minReconnectDelay, 1));
    m_store->setInt(connectionsPerSecond, clamped(policy.connectionsPerSecond, 1));
    m_store->setInt(respawnInterval, clamped(policy.respawnInterval, leastInterval));
    m_store->setInt(proxyDetectInterval, clamped(policy.proxyDetectInterval, leastInterval));
    m_store->setInt("nodes_count", clamped(policy.nodesCount, 1));

    LOGF(NONE, INFO, "Invalidating timestamps\n");
    m_respawnTimestamp = 0;
    setTime(proxyDetectTimestamp, 0);
    setTime(reconnectTimestamp, 0);
    m_store->setValue(reconnectEpoch, std::to_string(randomPhase()));
}

CClientConnector::Decision CClientConnector::Decide() {
    if (m_respawnIssued)
        return Wait;
    const int64_t now = clocks::wallSeconds();

    int64_t proxyDetect = time(proxyDetectTimestamp);
    if (proxyDetect <= 0)
        proxyDetect = CalcProxyDetectTimestamp();
    if (now >= proxyDetect) {
        LOGF(NONE, INFO, "Instructing client to Detect Proxy\n");
        CalcProxyDetectTimestamp();
        return DetectProxy;
    }

    if (m_respawnTimestamp == 0)
        m_respawnTimestamp = CalcRespawnTimestamp();
    if (now >= m_respawnTimestamp) {
        LOGF(NONE, INFO, "Instructing client to Respawn\n");
        m_respawnIssued = true;
        return Respawn;
    }

    if (now < time(reconnectTimestamp))
        return Wait;
    LOGF(NONE, INFO, "Instructing client to Connect\n");
    CalcReconnectTimestamp();
    return Connect;
}

void CClientConnector::SlowDown(unsigned seconds) {
    const int64_t now = clocks::wallSeconds();
    const int duration = int(std::min<unsigned>(seconds, hour));
    const int64_t end = time(slowEnd);
    if (time(slowStart) <= 0 || (end > 0 && end < now)) {
        LOGF(NONE, INFO, "Temporarily slowing down connection attempts for the next [%d] seconds\n",
             duration);
        setTime(slowStart, now);
        m_store->setValue(slowFactor, "2");
    } else {
        LOGF(NONE, INFO, "Further slowing down connection attempts for the next [%d] seconds\n",
             duration);
        const int factor = std::min(m_store->getInt(slowFactor, 2), greatestFactor);
        m_store->setValue(slowFactor, std::to_string(std::min(2 * factor, greatestFactor)));
    }
    setTime(slowEnd, now + duration);
    CalcReconnectTimestamp();
}

int64_t CClientConnector::time(std::string_view key) {
    auto known = m_times.find(key);
    if (known == m_times.end())
        known = m_times.emplace(key, stringToInt64(m_store->getValue(key))).first;
    return known->second;
}

void CClientConnector::setTime(std::string_view key, int64_t time) {
    m_times[key] = time;
    m_store->setValue(key, time ? std::to_string(time) : "");
}

int64_t CClientConnector::CalcProxyDetectTimestamp() {
    TRACE(NONE, DBG1, "CClientConnector::CalcProxyDetectTimestamp");
    const int64_t interval =
        60 * int64_t(std::max(m_store->getInt(proxyDetectInterval, 1440), leastInterval));
    LOGF(NONE, INFO, "Next proxy detect in [%d] seconds\n", int(interval));
    const int64_t next = clocks::wallSeconds() + interval;
    setTime(proxyDetectTimestamp, next);
    return next;
}

int64_t CClientConnector::CalcRespawnTimestamp() {
    const int64_t interval =
        60 * int64_t(std::max(m_store->getInt(respawnInterval, 60), leastInterval));
    LOGF(NONE, INFO, "Next respawn attempt in [%d] seconds\n", int(interval));
    return clocks::wallSeconds() + interval;
}

void CClientConnector::CalcReconnectTimestamp() {
    const int64_t now = clocks::wallSeconds();
    const int epoch = m_store->getInt(reconnectEpoch, randomPhase());
    const int count = std::max(m_store->getInt(clientCount, 10000), 1000);
    int rate = std::max(m_store->getInt(connectionsPerSecond, 300), 1);
    if (const int64_t end = time(slowEnd); now < end && end - now <= hour)
        rate = std::max(rate / std::clamp(m_store->getInt(slowFactor, 2), 1, greatestFactor), 1);

    const int period = std::clamp(count / rate, 1, hour);
    const int64_t next = now + period - (now - epoch) % period;
    LOG(NONE, INFO) << "Next reconnect attempt at [" << next << "] which is in [" << next - now
                    << "] seconds.";
    setTime(reconnectTimestamp, next);
}
