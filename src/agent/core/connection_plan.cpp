#include "agent/core/connection_plan.h"

#include <algorithm>
#include <tuple>

#include "log/log.h"
#include "text/escaped_text.h"

namespace harlen {
namespace {

using Moment = ConnectionPlan::Moment;
using clocks::aDay;
constexpr int64_t aMinute = 60, anHour = 3600;

// The numbers come from the appliance and from files.
int64_t later(int64_t time, int64_t seconds) {
    int64_t sum;
    return __builtin_add_overflow(time, seconds, &sum) ? ConnectionPlan::never : sum;
}

// What is done at once, or soon, is so only once in ten minutes. It may be of no use.
bool isFirst(std::optional<int64_t>& last, const Moment& now) {
    if (last && now.monotonic - *last < 10 * aMinute)
        return false;
    last = now.monotonic;
    return true;
}

// A contact that lies further ahead is one of a clock that was wrong.
int64_t lastContact(const HarlenClientSettings& settings, const Moment& now) {
    const int64_t time = settings.onlineHeartbeat();
    return now.monotonic - now.wall + (time < 0 || time > now.wall + aDay ? 0 : time);
}

}  // namespace

ConnectionPlan::ConnectionPlan(HarlenClientSettings& settings, const Moment& now)
    : m_settings(settings),
      m_active(settings.db(), "ActiveReconnect", now),
      m_passive(settings.db(), "PassiveReconnect", now),
      m_isAsked(!hasKeptTurn() && !isPassive() && !isNew()),
      m_isCheckInOwed(hasKeptTurn()),
      m_lastContact(lastContact(settings, now)) {
    if (hasKeptTurn()) {
        for (const std::string& host : escapedTextToVector(settings.triedNodes()))
            m_failures[host] = 1;
    }
}

bool ConnectionPlan::isPassive() const {
    return m_settings.connectionType() == HarlenClientConnectionType::Passive;
}

int64_t ConnectionPlan::checkInTime() const {
    return m_isCheckInOwed ? 0 : later(m_lastContact, m_settings.passiveUpdateInterval());
}

bool ConnectionPlan::isInWant(const Moment& now) const {
    return m_isEnabled && !isConnected() && (!isPassive() || checkInTime() <= now.monotonic);
}

std::vector<std::string> ConnectionPlan::hostsToAsk() const {
    std::vector<std::string> hosts;
    for (const Appliance& appliance : m_appliances) {
        if (appliance.kind != Appliance::Off)
            hosts.push_back(appliance.host);
    }
    return hosts;
}

// What to do

ConnectionPlan::Step ConnectionPlan::next(const Moment& now) {
    if (m_phase == Phase::Connected && (!m_isEnabled || m_leaveAt <= now.monotonic)) {
        m_phase = Phase::Leaving;
        return {Step::Leave};
    }
    if (m_phase == Phase::Connected)
        return {Step::Wait, {}, m_leaveAt};
    if (m_phase != Phase::Idle || m_appliances.empty())
        return {Step::Wait};
    if (m_isAsked)
        return connect();
    if (!m_isEnabled || m_isSearching)
        return {Step::Wait};
    if (isPassive() && checkInTime() > now.monotonic)
        return {Step::Wait, {}, checkInTime()};

    switch (policy().Decide(now)) {
        case CClientConnector::Connect:
            if (!isSearchQuicker())
                return connect();
            policy().reconnectAtOnce();  // after that
            return search();
        case CClientConnector::DetectProxy:
            return search();
        case CClientConnector::Respawn:
            keepPlace(now);
            return {Step::Respawn};
        case CClientConnector::Wait:
            break;
    }
    return {Step::Wait, {}, policy().nextDecision(now)};
}

ConnectionPlan::Step ConnectionPlan::search() {
    m_isSearching = m_hasSearched = true;
    return {Step::DetectProxy};
}

// It asks all appliances at the same time.
bool ConnectionPlan::isSearchQuicker() const {
    return !m_hasSearched && hostsToAsk().size() > 2 && (isNew() || !m_failures.empty());
}

ConnectionPlan::Step ConnectionPlan::connect() {
    m_phase = Phase::Connecting;
    m_isAsked = false;
    m_host = nextAppliance().host;
    return {Step::Connect, m_host};
}

// The process is about to start afresh. In a large fleet it may make but one attempt until then.
void ConnectionPlan::keepPlace(const Moment& now) {
    policy().keepTurn(now);
    const int least = failuresOf(nextAppliance());
    std::vector<std::string> tried;
    for (const Appliance& appliance : m_appliances) {
        if (failuresOf(appliance) > least)
            tried.push_back(appliance.host);
    }
    m_settings.setTriedNodes(escapedVectorToText(tried));
}

int ConnectionPlan::failuresOf(const Appliance& appliance) const {
    const auto found = m_failures.find(appliance.host);
    return found == m_failures.end() ? 0 : found->second;
}

// Each is tried once before any is tried again.
const Appliance& ConnectionPlan::nextAppliance() const {
    return *std::ranges::min_element(m_appliances, {}, [this](const Appliance& appliance) {
        return std::tuple(failuresOf(appliance), appliance.kind == Appliance::Off,
                          appliance.host != m_preferred);
    });
}

bool ConnectionPlan::isAnotherNext() const {
    return !m_appliances.empty() && nextAppliance().host != m_host &&
           nextAppliance().kind != Appliance::Off;
}

// Where an appliance sends the agent that has too many, if anywhere. The site's hosts may be the
// same appliances by other names, so they count only where no nodes are listed.
const Appliance* ConnectionPlan::anotherAppliance() const {
    const bool areNodesListed = std::ranges::any_of(m_appliances, [](const Appliance& appliance) {
        return appliance.kind != Appliance::SiteHost;
    });
    const auto found = std::ranges::find_if(m_appliances, [&](const Appliance& appliance) {
        return appliance.kind == (areNodesListed ? Appliance::Node : Appliance::SiteHost) &&
               appliance.host != m_host && !m_left.contains(appliance.host);
    });
    return found == m_appliances.end() ? nullptr : &*found;
}

// What has happened

void ConnectionPlan::enable() {
    m_isEnabled = true;
    ask();
}

void ConnectionPlan::ask() {
    m_isAsked = m_phase == Phase::Idle || m_phase == Phase::Leaving;
}

void ConnectionPlan::disable() {
    m_isEnabled = false;
    m_isAsked = false;
}

void ConnectionPlan::setAppliances(std::vector<Appliance> appliances, const Moment& now) {
    if (appliances == m_appliances)
        return;
    m_appliances = std::move(appliances);
    if (m_appliances.empty() || m_appliances.front().kind != Appliance::Node)
        return;
    m_preferred = m_appliances.front().host;
    if (m_phase != Phase::Connected || isPassive() || m_isSentOn)
        return;
    if (m_preferred == m_host) {
        m_leaveAt = never;
    } else if (m_leaveAt == never) {
        LOG(HARLEN_CLIENT, INFO) << "Cluster nodes updated make reconnect";
        m_leaveAt = now.monotonic + m_active.randomDelay(now);
    }
}

void ConnectionPlan::configure(const wire::HarlenClientConfig& config, const Moment& now) {
    const auto configure = [&](CClientConnector& policy,
                               const dato::mo::Attribute<uint64_t>& clientCount) {
        if (clientCount.isSet())
            policy.Configure({.clientCount = *clientCount,
                              .minReconnectDelay = *config.minimumReconnectDelay,
                              .connectionsPerSecond = *config.serverConnectionsPerSecond,
                              .respawnInterval = *config.droneRespawnInterval,
                              .proxyDetectInterval = *config.proxyDetectInterval,
                              .nodesCount = std::max<uint64_t>(config.clusterNodes->size(), 1)});
    };
    if (config.minimumReconnectDelay.isSet() && config.serverConnectionsPerSecond.isSet() &&
        config.droneRespawnInterval.isSet() && config.proxyDetectInterval.isSet()) {
        configure(m_passive, config.totalHarlenClientCount);
        configure(m_active, config.activeHarlenClientCount);
    }
    if (*config.isClusteringSupported && config.serverConnectionThreshold.isSet() &&
        config.serverConnectionCount.isSet() &&
        *config.serverConnectionThreshold < *config.serverConnectionCount)
        sendOn(now);
}

// The others may be full, too, and would send the agent to and fro.
void ConnectionPlan::sendOn(const Moment& now) {
    std::erase_if(m_left,
                  [&](const auto& entry) { return now.monotonic - entry.second >= anHour; });
    if (m_phase != Phase::Connected || !anotherAppliance() || m_left.contains(m_host))
        return;
    LOG(HARLEN_CLIENT, DBG1) << "Server connection threshold exceeded. Reconnecting.";
    m_left[m_host] = now.monotonic;
    m_isSentOn = true;
    m_leaveAt = now.monotonic;
}

void ConnectionPlan::connected(const Moment& now) {
    m_phase = Phase::Connected;
    m_connectedAt = m_lastContact = now.monotonic;
    m_preferred = m_host;
    m_failures.clear();
    m_hasSearched = false;
    policy().connected();
}

void ConnectionPlan::ended(const ConnectionEnd& end, const Moment& now) {
    const Phase phase = std::exchange(m_phase, Phase::Idle);
    const bool isSentOn = std::exchange(m_isSentOn, false);
    m_leaveAt = never;
    if (phase == Phase::Connecting || end.wasUseless)
        ++m_failures[m_host];
    if (phase == Phase::Connecting) {
        if (end.isBusy)
            policy().SlowDown(anHour, now);
        else
            policy().CalcReconnectTimestamp(now);
        return;
    }

    const bool isShort = now.monotonic - m_connectedAt < aMinute;
    if (!isShort)  // a check-in counts from its beginning
        m_lastContact = now.monotonic;
    m_isCheckInOwed = phase == Phase::Leaving || !end.isDone;
    if (phase == Phase::Leaving) {
        if (const Appliance* const other = isSentOn ? anotherAppliance() : nullptr)
            m_preferred = other->host;
        policy().reconnectAtOnce();
    } else if (end.isDone && isPassive()) {
        if (m_settings.passiveUpdateInterval() == 0)
            m_passive.CalcReconnectTimestamp(now);
        else
            m_passive.reconnectAtOnce();  // when it is due
    } else if (end.isAnotherWayNext || (end.wasUseless && isAnotherNext())) {
        policy().reconnectAtOnce();
    } else if (!isShort || isFirst(m_shortConnection, now)) {
        policy().reconnectSoon(now);
    } else {
        policy().CalcReconnectTimestamp(now);
    }
}

void ConnectionPlan::changed(const Moment& now) {
    if (isPassive()) {
        m_isCheckInOwed = true;
        m_passive.reconnectAtOnce();
    } else if (m_phase == Phase::Idle && isFirst(m_change, now)) {
        m_active.reconnectAtOnce();
    }
}

void ConnectionPlan::searched(const std::string& host) {
    m_isSearching = false;
    if (host.empty())
        return;
    m_preferred = host;
    m_failures.clear();
}

}  // namespace harlen
