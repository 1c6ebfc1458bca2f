#include "agent/core/logic.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

#include "agent/core/guarded.h"
#include "agent/core/product_type.h"
#include "agent/endpoint/kept_id.h"
#include "agent/endpoint/system_id.h"
#include "dato/ar/archive_text.h"
#include "net/present_network.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "runtime/clocks.h"

namespace harlen {
namespace {

constexpr int64_t aMinute = 60;
using clocks::aDay;

// The numbers come from the appliance and from files.
int64_t later(int64_t time, int64_t seconds) {
    int64_t sum;
    return __builtin_add_overflow(time, seconds, &sum) ? std::numeric_limits<int64_t>::max() : sum;
}

bool isPassive(const HarlenClientSettings& settings) {
    return settings.connectionType() == HarlenClientConnectionType::Passive;
}

}  // namespace

HarlenClientLogic::HarlenClientLogic(HarlenClientProcessInterface& process,
                                     HarlenClientSettings& settings)
    : m_process(process),
      m_settings(settings),
      m_activePolicy(settings.db(), "ActiveReconnect"),
      m_passivePolicy(settings.db(), "PassiveReconnect"),
      m_proxySearch(process.connectionFactory()),
      m_cluster(m_settings),
      m_lastContact(m_settings),
      // Not all at once after a power failure.
      m_nextChangeCheck(clocks::monotonicSeconds() + 10 + std::rand() % 21),
      m_heartbeatTimer(process.eventContext().createTimer()),
      m_session(*this),
      m_stats(*this) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::HarlenClientLogic");
    settings.db().setValue("AppPath", CEnvironment::GetExePath().path());

    HarlenClientEvents& events = m_session.events();
    listen(events.eventConnectionState,
           [this](HarlenClientState state) { onConnectionStatusChanged(state); });
    listen(events.eventConfigChanged,
           [this](const wire::HarlenClientConfig& config) { onConfigChanged(config); });
    listen(events.eventUnharl, [this](const std::string& reason) { unharl(reason); });
    listen(events.eventStatsRequested,
           [this](const StatsExchange::StatsSelection& wanted) { m_stats.request(wanted); });
    listen(events.eventSpawnSession,
           [this](const wire::SpawnHarlenClientSupportSessionDetails& details) {
               m_process.spawnSession(details);
           });

    m_heartbeatTimer->eventFired.connect(&m_slots, guarded([this] { keepContact(); }));
    m_heartbeatTimer->restart(60'000);
}

template <class Signal, class Slot>
void HarlenClientLogic::listen(Signal& signal, Slot slot) {
    signal.connect(&m_slots, guarded(std::move(slot)), m_process.eventContext().getCallDelegator(),
                   signals::Delivery::AlwaysQueued);
}

void HarlenClientLogic::setEnabled() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::setEnabled");
    m_isEnabled = true;
    m_session.requestConnect();
}

void HarlenClientLogic::setDisabled() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::setDisabled");
    if (!isEnableActionAvailable(m_settings)) {
        LOG(HARLEN_CLIENT, WARNING)
            << "Called setDisabled() when the disabling functionality is disabled!";
        return;
    }
    m_isEnabled = false;
    if (isConnected()) {
        m_stats.sendAll();  // says why the agent leaves
        m_session.disconnect();
    }
}

bool HarlenClientLogic::isEnableActionAvailable(const HarlenClientSettings& settings) {
    return !settings.restrictVorlaUninstall() && getProductType() != ProductType::Zask;
}

// Housekeeping

void HarlenClientLogic::housekeeping(const HarlenClientSettings& now) {
    if (!std::exchange(m_hasSystemId, true))
        makeSystemId();
    guarded([&] {
        TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::housekeeping_droneOrUser");
        m_session.start();
        switch (now.externalUninstallState()) {
            case Removal::Requested:
                informServerOfRemoval();
                break;
            case Removal::ServerInformed:
                if (std::exchange(m_isInformingServer, false))
                    LOG(HARLEN_CLIENT, INFO) << "Connection attempt to unharl appears successful.";
                LOG(HARLEN_CLIENT, NOTICE)
                    << "Ignoring housekeeping since we're supposed to be uninstalling soon.";
                break;
            default:
                connectWhenDue(now);
        }
    })();
}

// The machine may have become another since the last start, by a copy of its disk for instance.
void HarlenClientLogic::makeSystemId() {
    try {
        m_settings.setScopedSystemId(get_scoped_system_id(
            m_settings.isService() ? InstallScope::System : InstallScope::User));
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "failed to fetch scoped system id -- " << error.what();
    }
}

void HarlenClientLogic::keepContact() {
    if (isConnected())
        m_lastContact.renew();
    else if (m_isEnabled)
        m_lastContact.missForAMinute();
    m_lastContact.store();
    KeptId::storeAll();
}

// Connecting

void HarlenClientLogic::connectWhenDue(const HarlenClientSettings& now) {
    const bool isIdle = m_state == HarlenClientState::Disconnected;
    if (isPassive(now)) {
        if (haveChangesOccurred()) {
            LOG(HARLEN_CLIENT, NOTICE) << "Starting reconnect logic to get a check-in and "
                                          "hail-marying a single connect";
            m_mustCheckIn = true;
            async_connect();
        } else if (isIdle) {
            consult(m_passivePolicy, now);
        }
    } else if (!m_isEnabled) {
        if (isConnected())
            m_session.disconnect();
    } else if (isIdle) {
        consult(m_activePolicy, now);
    }
}

void HarlenClientLogic::consult(CClientConnector& policy, const HarlenClientSettings& now) {
    if (now.reconnectNow()) {
        m_settings.setReconnectNow(false);
        setEnabled();
        return;
    }
    if (!m_isEnabled || m_proxySearch.isRunning())
        return;
    if (&policy == &m_passivePolicy && !isCheckInDue())
        return;
    switch (policy.Decide()) {
        case CClientConnector::Connect:
            async_connect();
            break;
        case CClientConnector::DetectProxy:
            m_proxySearch.start(false);
            break;
        case CClientConnector::Respawn:
            // What the disk can't take would be lost.
            if (m_lastContact.store())
                m_process.respawn();
            break;
        case CClientConnector::Wait:
            break;
    }
}

bool HarlenClientLogic::isCheckInDue() const {
    const int64_t now = clocks::wallSeconds();
    const int64_t last = m_lastContact.time();
    // A contact that lies ahead is one of a clock that was wrong.
    return m_mustCheckIn || last > now + aDay ||
           now > later(last, m_settings.passiveUpdateInterval());
}

void HarlenClientLogic::async_connect() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::async_connect");
    if (m_state != HarlenClientState::Disconnected)
        return;
    LOG(HARLEN_CLIENT, INFO) << "starting the connection attempt";
    m_session.requestConnect();
}

void HarlenClientLogic::onAttemptFailed() {
    if (m_session.isDateWrong())
        return m_lastContact.forgetTimeInVain();
    if (!m_lastContact.isLost())
        return;
    if (!m_lastContact.store()) {
        LOG(HARLEN_CLIENT, WARNING) << "not uninstalling, since the last contact may not be stored";
        return;
    }
    LOG(HARLEN_CLIENT, NOTICE) << "we haven't connected in the last " << m_lastContact.allowedDays()
                               << " days -- uninstalling";
    unharl("");
}

bool HarlenClientLogic::isAnotherNodeKnown() const {
    const std::string here = m_session.currentHost();
    return std::ranges::any_of(m_session.applianceHosts(),
                               [&](const std::string& host) { return host != here; });
}

void HarlenClientLogic::reconnectToCluster() {
    LOG(HARLEN_CLIENT, INFO) << "Initiating reconnect to Cluster node";
    const int64_t now = clocks::monotonicSeconds();
    // Two nodes may send it to and fro.
    m_isMoving = now - std::exchange(m_lastMove, now) >= aMinute;
    m_mustCheckIn = true;  // a passive agent has to report there, not tomorrow
    m_session.disconnect();
}

void HarlenClientLogic::onConnectionEnded() {
    if (std::exchange(m_isMoving, false)) {
        if (m_isEnabled)
            m_session.requestConnect();
    } else if (clocks::monotonicSeconds() - m_connectedSince < aMinute) {
        // The appliance lets it in and drops it, perhaps for another with the same key.
        (isPassive(m_settings) ? m_passivePolicy : m_activePolicy).CalcReconnectTimestamp();
    }
}

// What lets a passive agent connect before its time.
bool HarlenClientLogic::haveChangesOccurred() {
    const int64_t now = clocks::monotonicSeconds();
    if (now <= m_nextChangeCheck)
        return false;
    m_nextChangeCheck = now + 300;
    const bool haveInterfaces = haveInterfacesChanged();
    return hasUserChanged() || haveInterfaces;
}

bool HarlenClientLogic::haveInterfacesChanged() {
    LOG(HARLEN_CLIENT, DBG2) << "Checking NICs to see if they have changed";
    const std::string before = m_settings.networkFingerprint();
    const std::string now = computeNetworkFingerprint();
    if (now == before) {
        LOG(HARLEN_CLIENT, DBG2) << "NICs are unchanged.";
        return false;
    }
    m_settings.setNetworkFingerprint(now);
    if (before.empty())
        return false;
    LOG(HARLEN_CLIENT, NOTICE) << "Network interfaces have changed";
    return true;
}

bool HarlenClientLogic::hasUserChanged() {
    const std::string user = CEnvironment::GetUserName();
    LOG(HARLEN_CLIENT, DBG2) << "Checking console user to see if has changed.  Current = [" << user
                             << "]";
    if (m_user == user) {
        LOG(HARLEN_CLIENT, DBG2) << "No console user changed.";
        return false;
    }
    if (m_user)
        LOG(HARLEN_CLIENT, NOTICE)
            << "Console user has changed from our previous value of [" << *m_user << "]";
    else
        LOG(HARLEN_CLIENT, NOTICE) << "Initializing to our current value for user";
    m_user = user;
    return true;
}

void HarlenClientLogic::onConnectionStatusChanged(HarlenClientState state) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::onConnectionStatusChanged");
    const HarlenClientState before = std::exchange(m_state, state);
    LOG(HARLEN_CLIENT, DBG1) << "Harlen client connection status -- " << toString(state);
    if (state == HarlenClientState::Connected) {
        m_stats.startAnew();
        if (m_settings.unharlOnAuthFailure())
            m_settings.setUnharlOnAuthFailure(false);
        m_connectedSince = clocks::monotonicSeconds();
        m_mustCheckIn = false;
        keepContact();
    } else if (state == HarlenClientState::Disconnected) {
        if (before == HarlenClientState::Connected)
            onConnectionEnded();
        else
            onAttemptFailed();
        if (m_session.isApplianceBusy())
            m_activePolicy.SlowDown(3600);
    }

    try {
        m_process.onConnectionStateChanged(state);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception in Process onConnectionStatusChange -- "
                                  << error.what();
    }

    if (m_checkIn && state == HarlenClientState::Connected) {
        m_checkIn = true;
    } else if (m_checkIn && state == HarlenClientState::Disconnected) {
        LOG(HARLEN_CLIENT, INFO) << "Reporting checkin result";
        finishCheckIn(*m_checkIn ? CheckInResult::Succeeded : CheckInResult::Failed);
    }
}

void HarlenClientLogic::checkIn() {
    if (!isPassive(m_settings)) {
        LOG(HARLEN_CLIENT, WARNING)
            << "Ignoring check in request since we are not in passive mode.";
        return;
    }
    m_checkIn = false;
    setEnabled();
}

void HarlenClientLogic::finishCheckIn(CheckInResult result) {
    m_checkIn.reset();
    m_process.onCheckInFinished(result);
}

// Configuration

void HarlenClientLogic::onConfigChanged(const wire::HarlenClientConfig& config) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::onConfigChanged");
    LOG(HARLEN_CLIENT, NOTICE) << "Writing new configuration: ["
                               << dato::ar::archiveToString(config) << "]";
    configurePolicies(config);
    storeConfig(config);
    if (m_checkIn && config.connectionType.isSet() &&
        *config.connectionType == HarlenClientConnectionType::Active)
        finishCheckIn(CheckInResult::NowActive);

    const bool isClusterNew = m_cluster.configure(config);
    if (m_cluster.isThresholdExceeded() && isAnotherNodeKnown()) {
        LOG(HARLEN_CLIENT, DBG1) << "Server connection threshold exceeded. Reconnecting.";
        reconnectToCluster();
    } else if (isClusterNew) {
        LOG(HARLEN_CLIENT, INFO) << "Cluster nodes updated";
        if (!m_cluster.isGoodChoice(m_session.currentHost())) {
            LOG(HARLEN_CLIENT, INFO) << "Cluster nodes updated make reconnect";
            reconnectToCluster();
        }
    }
    m_process.onConfigApplied();
}

void HarlenClientLogic::configurePolicies(const wire::HarlenClientConfig& config) {
    if (!config.minimumReconnectDelay.isSet() || !config.serverConnectionsPerSecond.isSet() ||
        !config.droneRespawnInterval.isSet() || !config.proxyDetectInterval.isSet())
        return;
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
    configure(m_passivePolicy, config.totalHarlenClientCount);
    configure(m_activePolicy, config.activeHarlenClientCount);
}

void HarlenClientLogic::storeConfig(const wire::HarlenClientConfig& config) {
    using Settings = HarlenClientSettings;
    const auto store = [this](const auto& attribute, auto setter) {
        if (attribute.isSet())
            (m_settings.*setter)(*attribute);
    };
    store(config.restrictUserUninstall, &Settings::setRestrictVorlaUninstall);
    store(config.connectionType, &Settings::setConnectionType);
    store(config.activeStatsUpdateInterval, &Settings::setActiveUpdateInterval);
    store(config.passiveStatsUpdateInterval, &Settings::setPassiveUpdateInterval);
    store(config.maximumOfflineDays, &Settings::setMaxOfflineDays);
    store(config.vorlaNotificationEnabled, &Settings::setVorlaNotificationEnabled);
    store(config.vorlaAuthorizationEnabled, &Settings::setVorlaAuthorizationEnabled);
    store(config.vorlaScheduleEnabled, &Settings::setVorlaScheduleEnabled);
    store(config.isAdHocSpawningEnabled, &Settings::setAllowPortalsToStartSession);
}

// Removal

void HarlenClientLogic::externalRequestUnharl() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::externalRequestUnharl");
    m_settings.setExternalUninstallState(Removal::Requested);
}

bool HarlenClientLogic::hasTakenLeave() const {
    return m_settings.externalUninstallState() == Removal::ServerInformed;
}

// The session tells the appliance as soon as it has logged in. If that hasn't happened by the next
// housekeeping, the agent goes without a word.
void HarlenClientLogic::informServerOfRemoval() {
    LOG(HARLEN_CLIENT, NOTICE) << "Uninstall request received.";
    if (isConnected()) {
        LOG(HARLEN_CLIENT, INFO) << "Informing server that we are unharlning.";
        m_settings.setExternalUninstallState(Removal::ServerInformed);
        m_session.requestUnharlToServer();
    } else if (!std::exchange(m_isInformingServer, true)) {
        LOG(HARLEN_CLIENT, INFO) << "Attempting to connect to inform server of uninstall.";
        async_connect();
    } else {
        LOG(HARLEN_CLIENT, INFO) << "Connection attempt to unharl appeared to fail, so we're "
                                    "uninstalling anyway.";
        m_settings.setExternalUninstallState(Removal::ServerInformed);
        unharl("");
    }
}

// An event of its own, as it may end the service by an exception.
void HarlenClientLogic::unharl(const std::string& reason) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::onProcessShouldUnharl");
    m_process.eventContext().getCallDelegator().defer(
        [&process = m_process, reason] { process.unharl(reason); });
}

}  // namespace harlen
