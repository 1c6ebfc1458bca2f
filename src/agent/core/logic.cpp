#include "agent/core/logic.h"

#include <functional>
#include <utility>

#include "agent/core/cluster.h"
#include "agent/core/guarded.h"
#include "agent/core/product_type.h"
#include "agent/endpoint/kept_id.h"
#include "agent/endpoint/system_id.h"
#include "dato/ar/archive_text.h"
#include "platform/folders.h"
#include "runtime/clocks.h"

namespace harlen {

HarlenClientLogic::HarlenClientLogic(HarlenClientProcessInterface& process,
                                     HarlenClientSettings& settings)
    : m_process(process),
      m_settings(settings),
      m_plan(settings, {}),
      m_surroundings(settings),
      m_proxySearch(process.connectionFactory()),
      m_lastContact(settings),
      m_trouble(settings),
      m_heartbeatTimer(process.eventContext().createTimer()),
      m_session(*this),
      m_stats(*this) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::HarlenClientLogic");
    settings.db().setValue("AppPath", CEnvironment::GetExePath().path());
    const Choice choice = drawAppliances(settings);
    if (choice.appliances.empty())
        m_trouble.note({}, "HOSTS has no host with a port");
    m_plan.setAppliances(choice.appliances, {});
    m_isChoiceOpen = choice.isOpen;

    using Self = HarlenClientLogic;
    HarlenClientEvents& events = m_session.events();
    listen(events.eventConnectionState, std::bind_front(&Self::onConnectionStatusChanged, this));
    listen(events.eventConnectionEnded, std::bind_front(&Self::onConnectionEnded, this));
    listen(events.eventConfigChanged, std::bind_front(&Self::onConfigChanged, this));
    listen(events.eventUnharl, std::bind_front(&Self::unharl, this));
    listen(events.eventStatsRequested, std::bind_front(&StatsExchange::request, &m_stats));
    listen(events.eventSpawnSession,
           std::bind_front(&HarlenClientProcessInterface::spawnSession, &process));
    listen(m_proxySearch.eventFinished, [this](const std::string& host) {
        m_plan.searched(host);
        proceed();
    });

    m_heartbeatTimer->eventFired.connect(&m_slots, guarded([this] {
        keepContact();
        explainDelay();
    }));
    m_heartbeatTimer->restart(60'000);
}

template <class Signal, class Slot>
void HarlenClientLogic::listen(Signal& signal, Slot slot) {
    signal.connect(&m_slots, guarded(std::move(slot)), m_process.eventContext().getCallDelegator(),
                   signals::Delivery::AlwaysQueued);
}

void HarlenClientLogic::setEnabled() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::setEnabled");
    if (!isEnabled())
        m_trouble.clear();
    m_plan.enable();
    proceed();
}

void HarlenClientLogic::setDisabled() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::setDisabled");
    if (!isEnableActionAvailable(m_settings)) {
        LOG(HARLEN_CLIENT, WARNING)
            << "Called setDisabled() when the disabling functionality is disabled!";
        return;
    }
    m_plan.disable();
    if (isConnected())
        m_stats.sendAll();  // says why the agent leaves
    m_trouble.note({}, "somebody at the machine has disabled the agent");
    proceed();
}

bool HarlenClientLogic::isEnableActionAvailable(const HarlenClientSettings& settings) {
    return !settings.restrictVorlaUninstall() && getProductType() != ProductType::Zask;
}

bool HarlenClientLogic::isUninstallActionAvailable(const HarlenClientSettings& settings) {
    return !settings.restrictVorlaUninstall();
}

// Housekeeping

void HarlenClientLogic::housekeeping(const HarlenClientSettings& now) {
    if (!std::exchange(m_hasSystemId, true))
        makeSystemId();
    if (m_process.skipsUserHousekeeping())
        return;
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
                lookAround(now);
                proceed();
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
    else if (m_plan.isInWant({}))
        m_lastContact.missForAMinute();
    m_lastContact.store();
    KeptId::storeAll();
}

// Connecting

// Some of what lets the agent connect now can only be seen by looking.
void HarlenClientLogic::lookAround(const HarlenClientSettings& now) {
    if (!m_plan.isIdle())
        return;
    if (now.reconnectNow()) {
        m_settings.setReconnectNow(false);
        setEnabled();
    }
    if (m_plan.isPassive() ? m_surroundings.haveChanged(m_plan.hasKeptTurn())
                           : m_surroundings.isNetworkNew()) {
        chooseAppliances(false);
        m_plan.changed({});
    }
}

// DNS may come later than the agent. While it names nobody, the plan is well with what it has.
void HarlenClientLogic::chooseAppliances(bool areNews) {
    if (!areNews && !m_isChoiceOpen)
        return;
    Choice choice = drawAppliances(m_settings, m_plan.host());
    m_isChoiceOpen = choice.isOpen;
    if (areNews || !choice.isOpen)
        m_plan.setAppliances(std::move(choice.appliances), {});
}

void HarlenClientLogic::proceed() {
    if (hasTakenLeave())
        return;
    const ConnectionPlan::Step step = m_plan.next({});
    switch (step.kind) {
        case ConnectionPlan::Step::Connect: {
            TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::async_connect");
            const bool isRepeated = m_trouble.isTold(step.host);
            if (!isRepeated)
                LOG(HARLEN_CLIENT, INFO) << "starting the connection attempt";
            m_session.requestConnect(step.host, isRepeated);
            break;
        }
        case ConnectionPlan::Step::Leave:
            if (isEnabled())
                LOG(HARLEN_CLIENT, INFO) << "Initiating reconnect to Cluster node";
            m_session.disconnect();
            break;
        case ConnectionPlan::Step::DetectProxy:
            m_proxySearch.start(m_plan.hostsToAsk());
            break;
        case ConnectionPlan::Step::Respawn:
            // What the disk can't take would be lost.
            if (m_lastContact.store())
                m_process.respawn();
            break;
        case ConnectionPlan::Step::Wait:
            break;
    }
}

// Where the direct way drops everything, it takes minutes until an attempt has failed. Whoever has
// just installed the agent doesn't wait that long to hear why.
void HarlenClientLogic::explainDelay() {
    if (m_plan.isIdle() || m_plan.isConnected() || m_trouble.isTold(m_plan.host()))
        return;
    const std::string missing = m_process.connectionFactory().missing();
    if (!missing.empty())
        m_trouble.note(m_plan.host(), missing);
}

void HarlenClientLogic::onConnectionEnded(const ConnectionEnd& end) {
    const bool wasConnected = isConnected();
    if (wasConnected)  // where it has been connected is no new network
        m_surroundings.noteNetwork();
    m_plan.ended(end, {});
    tellState(HarlenClientState::Disconnected);
    if (m_isCheckingIn) {
        LOG(HARLEN_CLIENT, INFO) << "Reporting checkin result";
        finishCheckIn(wasConnected ? CheckInResult::Succeeded : CheckInResult::Failed);
    }
    if (!wasConnected)
        onAttemptFailed(end);
    proceed();
}

void HarlenClientLogic::onAttemptFailed(const ConnectionEnd& end) {
    m_trouble.note(m_plan.host(), end.trouble);
    if (end.isDateWrong)
        return m_lastContact.forgetTimeInVain();
    if (!m_lastContact.isLost())
        return;
    if (!m_lastContact.store()) {
        LOG(HARLEN_CLIENT, WARNING) << "not uninstalling, since the last contact may not be stored";
        return;
    }
    // For the system's log, too, as the agent's own goes with it.
    LOG(USER, NOTICE) << "we haven't connected in the last " << m_lastContact.allowedDays()
                      << " days -- uninstalling";
    unharl("");
}

void HarlenClientLogic::onConnectionStatusChanged(HarlenClientState state) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::onConnectionStatusChanged");
    if (state == HarlenClientState::Connected) {
        m_plan.connected({});
        m_trouble.clear();
        m_stats.startAnew();
        if (m_settings.unharlOnAuthFailure())
            m_settings.setUnharlOnAuthFailure(false);
        keepContact();
    }
    tellState(state);
    proceed();
}

void HarlenClientLogic::tellState(HarlenClientState state) {
    LOG(HARLEN_CLIENT, DBG1) << "Harlen client connection status -- " << toString(state);
    try {
        m_process.onConnectionStateChanged(state);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception in Process onConnectionStatusChange -- "
                                  << error.what();
    }
}

void HarlenClientLogic::checkIn() {
    if (!m_plan.isPassive()) {
        LOG(HARLEN_CLIENT, WARNING)
            << "Ignoring check in request since we are not in passive mode.";
        return;
    }
    m_isCheckingIn = true;
    setEnabled();
}

void HarlenClientLogic::finishCheckIn(CheckInResult result) {
    m_isCheckingIn = false;
    m_process.onCheckInFinished(result);
}

// Configuration

void HarlenClientLogic::onConfigChanged(const wire::HarlenClientConfig& config) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::onConfigChanged");
    LOG(HARLEN_CLIENT, NOTICE) << "Writing new configuration: ["
                               << dato::ar::archiveToString(config) << "]";
    storeConfig(config);
    if (m_isCheckingIn && config.connectionType.isSet() &&
        *config.connectionType == HarlenClientConnectionType::Active)
        finishCheckIn(CheckInResult::NowActive);

    const bool areNews = storeCluster(m_settings, config);
    if (areNews)
        LOG(HARLEN_CLIENT, INFO) << "Cluster nodes updated";
    chooseAppliances(areNews);
    m_plan.configure(config, {});
    m_process.onConfigApplied();
    proceed();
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
        m_plan.ask();
        proceed();
    } else {
        LOG(HARLEN_CLIENT, INFO) << "Connection attempt to unharl appeared to fail, so we're "
                                    "uninstalling anyway.";
        m_settings.setExternalUninstallState(Removal::ServerInformed);
        unharl("");
    }
}

void HarlenClientLogic::unharl(const std::string& reason) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientLogic::onProcessShouldUnharl");
    m_process.unharl(reason);
}

}  // namespace harlen
