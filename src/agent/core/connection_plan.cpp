/*
 * Decides when the agent connects, to which appliance, and when it leaves one. The event methods
 * keep the phase, a record of failures for each host and the preferred host; next() turns these
 * into one step, and asks the policy for active or passive agents when nothing more urgent
 * applies. A step changes the state, so the caller has to carry it out and report back: Connect
 * with connected() or ended(), Leave with ended(), DetectProxy with searched().
 */
#include "agent/core/connection_plan.h"

#include <algorithm>
#include <random>
#include <tuple>

#include "log/log.h"
#include "text/escaped_text.h"

namespace harlen {
namespace {

using Moment = ConnectionPlan::Moment;
using clocks::aDay;
constexpr int64_t aMinute = 60, anHour = 3600;

// What is done at once, or soon, is so only three times in ten minutes. It may be of no use.
bool isAmongThree(std::vector<int64_t>& times, const Moment& now) {
    // An event that is turned down isn't stored, so a steady stream doesn't prolong the ban: after
    // events at 0, 100 and 200 seconds one at 300 is turned down, and one at 600 counts again.
    std::erase_if(times, [&](int64_t time) { return now.monotonic - time >= 10 * aMinute; });
    if (times.size() == 3)
        return false;
    times.push_back(now.monotonic);
    return true;
}

Moment aMinuteAfter(const Moment& now) {
    return {.wall = now.wall + aMinute, .monotonic = now.monotonic + aMinute};
}

// Of all agents only those that an appliance has too many.
bool isOneTooMany(uint64_t threshold, uint64_t count) {
    // Each agent draws for itself. With a threshold of 30000 and a count of 40000, a draw from 0
    // to 39999 reaches 30000 in a quarter of the cases. The first test also keeps the divisor from
    // being zero.
    return threshold < count && std::random_device{}() % count >= threshold;
}

// A contact that lies further ahead is one of a clock that was wrong.
int64_t lastContact(const HarlenClientSettings& settings, const Moment& now) {
    const int64_t time = settings.onlineHeartbeat();
    // Moves a wall time to the monotonic clock: with wall 1000, monotonic 50 and a contact at 900
    // it yields -50, which is 100 seconds ago. An impossible time counts as 0, so that a check-in
    // is long due.
    return now.monotonic - now.wall + (time < 0 || time > now.wall + aDay ? 0 : time);
}

}  // namespace

// An active agent that has been connected before asks for a connection at once; a new one leaves
// it to the policy. After a start that has kept its turn there is no haste and no quick try, but a
// check-in is owed. The initializers call hasKeptTurn() and isPassive(), so m_settings and both
// policies have to be declared before the fields that use them.
ConnectionPlan::ConnectionPlan(HarlenClientSettings& settings, const Moment& now)
    : m_settings(settings),
      m_active(settings.db(), "ActiveReconnect", now),
      m_passive(settings.db(), "PassiveReconnect", now),
      m_isAsked(!hasKeptTurn() && !isPassive() && !isNew()),
      m_isCheckInOwed(hasKeptTurn()),
      m_quickTries(hasKeptTurn() ? 0 : 1),
      m_lastContact(lastContact(settings, now)) {
    if (hasKeptTurn()) {
        // One common time puts these behind each host that hasn't been tried yet.
        for (const std::string& host : escapedTextToVector(settings.triedNodes()))
            m_records[host].failed = now.monotonic;
    }
}

bool ConnectionPlan::isPassive() const {
    return m_settings.connectionType() == HarlenClientConnectionType::Passive;
}

int64_t ConnectionPlan::checkInTime() const {
    constexpr int64_t longest = 100'000 * aDay;  // the appliance and files may say anything
    // The limits keep the sum below from overflowing.
    const int64_t interval = std::clamp<int64_t>(m_settings.passiveUpdateInterval(), 0, longest);
    return m_isCheckInOwed ? 0 : m_lastContact + interval;
}

bool ConnectionPlan::isInWant(const Moment& now) const {
    return m_isEnabled && !isConnected() && (!isPassive() || checkInTime() <= now.monotonic);
}

std::vector<std::string> ConnectionPlan::hostsToAsk() const {
    std::vector<std::string> hosts, busy;
    for (const Appliance& appliance : m_appliances) {
        if (appliance.kind != Appliance::Off)
            (recordOf(appliance.host).isBusy ? busy : hosts).push_back(appliance.host);
    }
    return hosts.empty() ? busy : hosts;
}

// What to do

ConnectionPlan::Step ConnectionPlan::next(const Moment& now) {
    if (m_phase == Phase::Connected) {
        // A disabled plan gives up its connection now. Otherwise the earlier date counts, and if
        // neither is set, the wait lasts until an event.
        const int64_t end = m_isEnabled ? std::min(m_moveAt, m_sentOnAt) : now.monotonic;
        return end <= now.monotonic ? leave(now) : Step{Step::Wait, {}, end};
    }
    if (m_phase != Phase::Idle || m_appliances.empty())
        return {Step::Wait};
    // This stands before the tests below, so that a request holds even if the plan is disabled,
    // searching or not yet due.
    if (m_isAsked)
        return connect();
    if (!m_isEnabled || m_isSearching)
        return {Step::Wait};
    // After a check-in the policy is often ready at once, and this date alone holds the agent
    // back.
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
    // next() grants no turn until searched() resets the first flag, so a search without a result
    // has to be reported too.
    m_isSearching = m_hasSearched = true;
    return {Step::DetectProxy};
}

// It asks all appliances at the same time.
bool ConnectionPlan::isSearchQuicker() const {
    const auto hasFailed = [](const auto& entry) { return entry.second.failed != 0; };
    return !m_hasSearched && !isHomeOpen() && hostsToAsk().size() > 2 &&
           (isNew() || std::ranges::any_of(m_records, hasFailed));
}

ConnectionPlan::Step ConnectionPlan::connect() {
    m_phase = Phase::Connecting;
    m_isAsked = false;
    m_host = nextAppliance().host;
    return {Step::Connect, m_host};
}

ConnectionPlan::Step ConnectionPlan::leave(const Moment& now) {
    m_phase = Phase::Leaving;
    const Appliance* const other = m_sentOnAt <= now.monotonic ? anotherAppliance(now) : nullptr;
    if (other) {
        LOG(HARLEN_CLIENT, DBG1) << "Server connection threshold exceeded. Reconnecting.";
        // anotherAppliance() now skips this host for an hour, so the next one can't send the agent
        // straight back.
        m_records[m_host].useless = now.monotonic;
        m_preferred = other->host;
    }
    return {Step::Leave};
}

// The process is about to start afresh. In a large fleet it may make but one attempt until then.
void ConnectionPlan::keepPlace(const Moment& now) {
    policy().keepTurn(now);
    // Whoever failed later than the next host has had its try in this round. If a failed at 100, b
    // at 200 and c not at all, c is next, and a and b are stored.
    const int64_t first = recordOf(nextAppliance().host).failed;
    std::vector<std::string> tried;
    for (const Appliance& appliance : m_appliances) {
        if (recordOf(appliance.host).failed > first)
            tried.push_back(appliance.host);
    }
    m_settings.setTriedNodes(escapedVectorToText(tried));
}

ConnectionPlan::Record ConnectionPlan::recordOf(const std::string& host) const {
    const auto found = m_records.find(host);
    return found == m_records.end() ? Record() : found->second;
}

// Each is tried once before any is tried again.
const Appliance& ConnectionPlan::nextAppliance() const {
    // The earliest failure decides, then on before off, then the preference, and of equals the
    // first in the list wins. So a node that is off but untried goes before one that is on and has
    // failed. The list must not be empty.
    return *std::ranges::min_element(m_appliances, {}, [this](const Appliance& appliance) {
        return std::tuple(recordOf(appliance.host).failed, appliance.kind == Appliance::Off,
                          appliance.host != m_preferred);
    });
}

bool ConnectionPlan::isAnotherNext() const {
    return !m_appliances.empty() && nextAppliance().host != m_host &&
           nextAppliance().kind != Appliance::Off;
}

// Where an appliance sends the agent that has too many, if anywhere. The site's hosts may be the
// same appliances by other names, so they count only where no nodes are listed.
const Appliance* ConnectionPlan::anotherAppliance(const Moment& now) const {
    const bool areNodesListed = std::ranges::any_of(m_appliances, [](const Appliance& appliance) {
        return appliance.kind != Appliance::SiteHost;
    });
    const auto found = std::ranges::find_if(m_appliances, [&](const Appliance& appliance) {
        const int64_t useless = recordOf(appliance.host).useless;
        return appliance.kind == (areNodesListed ? Appliance::Node : Appliance::SiteHost) &&
               appliance.host != m_host && (useless == 0 || now.monotonic - useless >= anHour);
    });
    // It points into m_appliances, so it holds until the next setAppliances().
    return found == m_appliances.end() ? nullptr : &*found;
}

// Whether the appliance that had the agent last, as far as is known, would take it back.
bool ConnectionPlan::isHomeOpen() const {
    // A host without a record hasn't failed either, so the second test is needed to rule out a
    // home that is no longer listed.
    return recordOf(m_home).failed == 0 &&
           std::ranges::find(m_appliances, m_home, &Appliance::host) != m_appliances.end();
}

// What has happened

void ConnectionPlan::enable() {
    m_isEnabled = true;
    ask();
}

void ConnectionPlan::ask() {
    // During an attempt or a connection there is nothing to ask for. A request made while leaving
    // is kept until ended() has set the phase to Idle.
    m_isAsked = m_phase == Phase::Idle || m_phase == Phase::Leaving;
}

void ConnectionPlan::disable() {
    m_isEnabled = false;
    m_isAsked = false;
}

void ConnectionPlan::setAppliances(std::vector<Appliance> appliances, const Moment& now) {
    m_appliances = std::move(appliances);
    const auto best = std::ranges::find(m_appliances, Appliance::Node, &Appliance::kind);
    // Without a node that is on, the agent belongs where it is, and a move that was planned is
    // dropped.
    m_preferred = best == m_appliances.end() ? m_host : best->host;
    if (m_preferred == m_host) {
        m_moveAt = never;
    } else if (m_phase == Phase::Connected && !isPassive()) {
        LOG(HARLEN_CLIENT, INFO) << "Cluster nodes updated make reconnect";
        // While nodes contradict each other, each would send it to the other.
        const bool isBelieved =
            now.monotonic - m_letIn >= aMinute || isAmongThree(m_quickMoves, now);
        const int64_t pause = isBelieved ? 0 : 10 * aMinute;
        // The earlier date stays, so that repeated news can't put off the move time and again.
        m_moveAt = std::min(m_moveAt, now.monotonic + pause + m_active.randomDelay(now));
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
    // Each message decides anew, so an appliance that has room again keeps the agent. A move to a
    // better node that is already planned goes first, and both counts have to be set before the
    // draw reads them.
    m_sentOnAt = never;
    if (*config.isClusteringSupported && config.serverConnectionThreshold.isSet() &&
        config.serverConnectionCount.isSet() && m_phase == Phase::Connected && m_moveAt == never &&
        isOneTooMany(*config.serverConnectionThreshold, *config.serverConnectionCount) &&
        anotherAppliance(now))
        m_sentOnAt = now.monotonic + policy().randomDelay(now);
}

void ConnectionPlan::connected(const Moment& now) {
    m_phase = Phase::Connected;
    m_home = m_preferred = m_host;
    // Failures and busy marks end for all hosts. What was useless stays so for the others, which
    // keeps the agent from being sent there within the hour.
    for (auto& [host, record] : m_records)
        record = {.useless = host == m_host ? 0 : record.useless};
    m_letIn = m_lastContact = now.monotonic;
    m_hasSearched = false;
    policy().connected();
    // A node that is switched off is but a refuge.
    if (!isPassive() && isAnotherNext() && nextAppliance().kind == Appliance::Node)
        m_moveAt = now.monotonic + anHour + m_active.randomDelay(now);
}

void ConnectionPlan::noteFailure(const Moment& now) {
    Record& record = m_records[m_host];
    record.failed = record.useless = now.monotonic;
}

void ConnectionPlan::planAfterFailure(const ConnectionEnd& end, const Moment& now) {
    if (end.isBusy) {
        constexpr int slowest = 8;
        m_records[m_host].isBusy = true;
        if (policy().slowness(now) < slowest)
            policy().SlowDown(anHour, now);
    }
    // The regular turn is set first and stands unless a branch below replaces it. ended() has
    // already noted the failure, so a home that has just failed doesn't count as open.
    policy().CalcReconnectTimestamp(now);
    if (isHomeOpen()) {
        m_preferred = m_home;
        policy().reconnectAtOnce();
    } else if (end.isRefused) {
        if (!isAmongThree(m_shortConnections, now))
            policy().CalcReconnectTimestamp(aMinuteAfter(now));
    } else if (m_quickTries > 0) {
        --m_quickTries;
        // An agent that has lost its home comes after those who return there. One that nobody has
        // let in since the process began goes on to another host at once.
        if (!m_home.empty()) {
            if (m_quickTries == 0)
                m_hasSearched = false;  // all others have been tried, so one may help again
            policy().reconnectAfterOthers(now);
        } else if (isAnotherNext()) {
            policy().reconnectAtOnce();
        }
    }
}

// This one was of no use. It may be the nearest, and so the first to answer a search.
void ConnectionPlan::tryOthersFirst() {
    const std::vector<std::string> hosts = hostsToAsk();
    // One quick try for each host but this one: three if it is on a and the hosts are a, b, s and
    // t.
    m_quickTries = int(hosts.size() - std::ranges::count(hosts, m_host));
    m_hasSearched = true;
}

void ConnectionPlan::ended(const ConnectionEnd& end, const Moment& now) {
    const Phase phase = std::exchange(m_phase, Phase::Idle);
    m_moveAt = m_sentOnAt = never;
    if (phase == Phase::Connecting || end.wasUseless)
        noteFailure(now);
    if (phase == Phase::Connecting)
        return planAfterFailure(end, now);

    const bool isShort = now.monotonic - m_letIn < aMinute;
    if (!isShort)  // a check-in counts from its beginning
        m_lastContact = now.monotonic;
    // A connection that lasted a minute or did its work earns one quick try.
    m_quickTries = end.isDone || !isShort ? 1 : 0;
    m_isCheckInOwed = phase == Phase::Leaving || !end.isDone;
    if (phase == Phase::Leaving) {
        policy().reconnectAtOnce();
    } else if (end.isDone && isPassive()) {
        // An interval of 0 would make the check-in due at once, so here the policy's turn has to
        // space them out.
        if (m_settings.passiveUpdateInterval() == 0)
            m_passive.CalcReconnectTimestamp(now);
        else
            m_passive.reconnectAtOnce();  // when it is due
    } else if (isShort && !end.hasMoved && !isAmongThree(m_shortConnections, now)) {
        // The fourth short connection within ten minutes gets here. One that ended because the
        // machine has moved isn't even counted.
        if (!std::exchange(m_isClashTold, true))
            LOG(HARLEN_CLIENT, WARNING)
                << m_host << " soon ends each connection -- another machine may have the same key";
        noteFailure(now);
        // To one that wasn't as useless within the hour.
        if (const Appliance* const other = anotherAppliance(now)) {
            m_preferred = other->host;
            tryOthersFirst();
            policy().reconnectSoon(now);
        } else {
            policy().CalcReconnectTimestamp(aMinuteAfter(now));
        }
    } else if (end.isAnotherWayNext) {
        // Unlike the next branch this leaves a search possible, which may bring the agent back to
        // the same host.
        policy().reconnectAtOnce();
    } else if (end.wasUseless && isAnotherNext()) {
        tryOthersFirst();
        policy().reconnectAtOnce();
    } else {
        policy().reconnectSoon(now);
    }
}

void ConnectionPlan::changed(const Moment& now) {
    if (isPassive())
        m_isCheckInOwed = true;
    else if (m_phase != Phase::Idle || !isAmongThree(m_changes, now))
        return;
    // Failures in the old network say nothing of the new one. m_home stays, and is open again if
    // it is listed.
    m_records.clear();
    m_hasSearched = false;
    if (m_appliances.size() > 1)
        m_quickTries = 1;
    policy().reconnectAtOnce();
}

void ConnectionPlan::searched(const std::string& host) {
    m_isSearching = false;
    if (host.empty())
        return;
    // Both are needed: a host with a failure would come after the untried ones, and among those
    // only the preference puts it first.
    m_preferred = host;
    m_records[host].failed = 0;
}

}  // namespace harlen
