#include "agent/core/client_connector.h"

#include <algorithm>
#include <limits>
#include <random>
#include <utility>

#include "config/caching_config_db.h"
#include "log/log.h"
#include "text/strings.h"

using namespace std::chrono_literals;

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

// Copies of one machine that start at the same moment get different ones.
int randomBelow(int end) {
    static thread_local std::mt19937 random{std::random_device{}()};
    return int(random() % unsigned(end));
}

}  // namespace

CClientConnector::CClientConnector(AConfigDB& store, const std::string& section, const Moment& now)
    : m_store(std::make_unique<CachingConfigDB>(*store.openSection(section), 24h)) {
    TRACE(NONE, DBG1, "CClientConnector::CClientConnector");
    if (const int64_t turn = time(reconnectTimestamp)) {
        m_hasKeptTurn = true;
        m_reconnect = now.monotonic + (isOver(reconnectTimestamp, hour, now) ? 0 : turn - now.wall);
        setTime(reconnectTimestamp, 0);
    }
}

void CClientConnector::Configure(const Policy& policy) {
    LOGF(NONE, INFO, "Updating reconnect parameters\n");
    const std::pair<std::string_view, int> values[] = {
        {clientCount, clamped(policy.clientCount, 1)},
        {"min_reconnect_delay", clamped(policy.minReconnectDelay, 1)},
        {connectionsPerSecond, clamped(policy.connectionsPerSecond, 1)},
        {respawnInterval, clamped(policy.respawnInterval, leastInterval)},
        {proxyDetectInterval, clamped(policy.proxyDetectInterval, leastInterval)},
        {"nodes_count", clamped(policy.nodesCount, 1)},
    };
    for (const auto& [key, value] : values)
        m_store->setInt(key, value);
    LOGF(NONE, INFO, "Invalidating timestamps\n");
    m_reconnect = m_respawn = 0;
    setTime(proxyDetectTimestamp, 0);
    m_store->setValue(reconnectEpoch, std::to_string(randomBelow(hour)));
}

CClientConnector::Decision CClientConnector::Decide(const Moment& now) {
    if (time(proxyDetectTimestamp) <= 0)
        CalcProxyDetectTimestamp(now);
    if (isOver(proxyDetectTimestamp, proxyDetectSeconds(), now)) {
        LOGF(NONE, INFO, "Instructing client to Detect Proxy\n");
        CalcProxyDetectTimestamp(now);
        return DetectProxy;
    }

    if (m_respawn == 0)
        CalcRespawnTimestamp(now);
    if (now.monotonic >= m_respawn) {
        LOGF(NONE, INFO, "Instructing client to Respawn\n");
        CalcRespawnTimestamp(now);
        return Respawn;
    }

    if (now.monotonic < m_reconnect)
        return Wait;
    LOGF(NONE, DBG1, "Instructing client to Connect\n");
    CalcReconnectTimestamp(now);
    return Connect;
}

int64_t CClientConnector::nextDecision(const Moment& now) {
    return std::min(
        {m_reconnect, m_respawn, now.monotonic + time(proxyDetectTimestamp) - now.wall});
}

void CClientConnector::SlowDown(unsigned seconds, const Moment& now) {
    const int duration = int(std::min<unsigned>(seconds, hour));
    const int before = slowness(now);
    LOGF(NONE, INFO, "%s slowing down connection attempts for the next [%d] seconds\n",
         before == 1 ? "Temporarily" : "Further", duration);
    if (before == 1)
        setTime(slowStart, now.wall);
    m_store->setValue(slowFactor, std::to_string(std::min(2 * before, greatestFactor)));
    setTime(slowEnd, now.wall + duration);
    CalcReconnectTimestamp(now);
}

int CClientConnector::slowness(const Moment& now) {
    if (isOver(slowEnd, hour, now))
        return 1;
    return std::clamp(m_store->getInt(slowFactor, 2), 1, greatestFactor);
}

void CClientConnector::connected() {
    m_respawn = 0;
    if (time(slowEnd) != 0)
        setTime(slowEnd, 0);
}

// In which an appliance that was away for a moment only gets all its agents back.
int CClientConnector::rushSeconds(const Moment& now) {
    constexpr int shortest = 10, mostPerSecond = 1000;
    const int window = std::max(m_store->getInt(clientCount, 10000) / mostPerSecond, shortest);
    return std::min(window, reconnectPeriod(now)) + 1;
}

void CClientConnector::reconnectSoon(const Moment& now) {
    m_reconnect = now.monotonic + randomBelow(rushSeconds(now));
}

void CClientConnector::reconnectAfterOthers(const Moment& now) {
    const int rush = rushSeconds(now);
    if (rush < reconnectPeriod(now))
        m_reconnect = now.monotonic + rush;
    else
        CalcReconnectTimestamp(now);
}

int64_t CClientConnector::randomDelay(const Moment& now) {
    return randomBelow(reconnectPeriod(now));
}

void CClientConnector::keepTurn(const Moment& now) {
    setTime(reconnectTimestamp, now.wall + std::max<int64_t>(m_reconnect - now.monotonic, 0));
}

int64_t CClientConnector::time(std::string_view key) {
    return stringToInt64(m_store->getValue(key));
}

void CClientConnector::setTime(std::string_view key, int64_t time) {
    m_store->setValue(key, time ? std::to_string(time) : "");
}

// A time further ahead than it can have been set comes from a clock that was wrong then.
bool CClientConnector::isOver(std::string_view key, int64_t longestWait, const Moment& now) {
    const int64_t end = time(key);
    return end <= now.wall || end > now.wall + longestWait;
}

int64_t CClientConnector::proxyDetectSeconds() {
    return 60 * int64_t(std::max(m_store->getInt(proxyDetectInterval, 1440), leastInterval));
}

void CClientConnector::CalcProxyDetectTimestamp(const Moment& now) {
    TRACE(NONE, DBG1, "CClientConnector::CalcProxyDetectTimestamp");
    const int64_t interval = proxyDetectSeconds();
    LOGF(NONE, INFO, "Next proxy detect in [%d] seconds\n", int(interval));
    setTime(proxyDetectTimestamp, now.wall + interval);
}

void CClientConnector::CalcRespawnTimestamp(const Moment& now) {
    const int64_t interval =
        60 * int64_t(std::max(m_store->getInt(respawnInterval, 60), leastInterval));
    LOGF(NONE, INFO, "Next respawn attempt in [%d] seconds\n", int(interval));
    m_respawn = now.monotonic + interval;
}

int CClientConnector::reconnectPeriod(const Moment& now) {
    const int count = std::max(m_store->getInt(clientCount, 10000), 1000);
    const int rate =
        std::max(std::max(m_store->getInt(connectionsPerSecond, 300), 1) / slowness(now), 1);
    return std::clamp(count / rate, 1, hour);
}

int64_t CClientConnector::untilTurn(const Moment& now) {
    const int epoch = m_store->getInt(reconnectEpoch, randomBelow(hour));
    const int period = reconnectPeriod(now);
    // Not (now - epoch), which is negative where the clock says 1970.
    return period - (now.wall + period - epoch % period) % period;
}

void CClientConnector::CalcReconnectTimestamp(const Moment& now) {
    const int64_t wait = untilTurn(now);
    LOG(NONE, DBG1) << "Next reconnect attempt at [" << now.wall + wait << "] which is in [" << wait
                    << "] seconds.";
    m_reconnect = now.monotonic + wait;
}
