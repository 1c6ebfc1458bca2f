#include "agent/core/harlen_client_direct.h"

#include "agent/core/guarded.h"
#include "config/site_settings.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "state/state_adapter.h"
#include "state/state_constant.h"

using harlen::guarded;

namespace {

constexpr int housekeepingInterval = 3000;

// Offers an action while the agent is in one of these states only.
template <class Action>
void offerIn(Action& action, const StateBase<HarlenClientState>& state,
             BooleanStateAdapterExpression<HarlenClientState> states, Availability otherwise) {
    action.availability().addChild(std::make_unique<StateAdapter<HarlenClientState, Availability>>(
        &state, otherwise, [=](const HarlenClientState& now) {
            return states(now) ? Availability::Enabled : otherwise;
        }));
}

template <class Action>
bool isOffered(Action& action) {
    return action.availability().getValue() == Availability::Enabled;
}

}  // namespace

HarlenClientDirect::HarlenClientDirect(ev::ContextInterface& context,
                                       CFennorConnectionFactory& factory, AConfigDB& db)
    : m_context(context),
      m_factory(factory),
      m_settings(db),
      m_sessionClient(m_settings, factory, context),
      m_jobs(m_settings, factory),
      m_logic(*this, m_settings) {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::HarlenClientDirect");
    // Others read there whether the agent is connected. A process that was killed left its last
    // state behind.
    m_settings.setState(toString(m_state.getValue()));
    m_state.eventValueChanged.connect(&m_slots, [this](HarlenClientState state) {
        // An attempt that fails shall cost the disk nothing.
        if (state != HarlenClientState::Connecting)
            m_settings.setState(toString(state));
    });
    m_logic.stats().eventConsoleStatsRequested.connect(eventConsoleStatsRequested);
}

HarlenClientDirect::~HarlenClientDirect() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::~HarlenClientDirect");
    guarded([this] {
        if (m_state.getValue() != HarlenClientState::Uninstalled)
            m_settings.setState(toString(HarlenClientState::Disconnected));
    })();
}

void HarlenClientDirect::ready() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::ready");
    if (m_housekeepingTimer)
        return;
    refresh(m_settings);
    speak();
    m_enableAction.isRunning().eventValueChanged.connect(&m_slots, [this] { describe(); });
    m_state.eventValueChanged.connect(&m_slots, [this] { describe(); });
    m_passiveAvailable.eventChanged.connect(&m_slots, [this] { describe(); });
    m_connectionType.eventValueChanged.connect(&m_slots, [this] { speak(); });

    if (isRunningAsService())
        m_jobs.cleanupAfterReboot();
    if (m_logic.hasTakenLeave())
        m_state.set(HarlenClientState::Uninstalled, "previously uninstalled by user");

    m_housekeepingTimer = m_context.createTimer();
    m_housekeepingTimer->eventFired.connect(&m_slots, guarded([this] { housekeeping(); }));
    housekeeping();
    m_housekeepingTimer->restart(housekeepingInterval);
}

void HarlenClientDirect::speak() {
    label();
    describe();
}

void HarlenClientDirect::housekeeping() {
    const auto store = m_settings.db().snapshot();
    const harlen::HarlenClientSettings now(*store);
    m_logic.housekeeping(now);
    refresh(now);
}

void HarlenClientDirect::refresh(const harlen::HarlenClientSettings& now) {
    m_enableAction.setAvailability(
        m_logic.isEnableActionAvailable(now) ? Availability::Enabled : Availability::Hidden, {});
    m_uninstallAction.setAvailability(
        m_logic.isUninstallActionAvailable(now) ? Availability::Enabled : Availability::Hidden, {});
    if (m_logic.isEnabled())
        m_enableAction.markRunning();
    m_connectionType.set(now.connectionType());
    m_notificationEnabled.set(now.vorlaNotificationEnabled());
    m_authorizationEnabled.set(now.vorlaAuthorizationEnabled());
    m_scheduleEnabled.set(now.vorlaScheduleEnabled());
}

void HarlenClientDirect::label() {
    const auto show = [](auto& action, const std::string& text, const std::string& toolTip) {
        action.setAppearanceForAllStates(ActionAttributes().text(text).toolTip(toolTip));
    };
    const bool isPassive = m_connectionType.getValue() == HarlenClientConnectionType::Passive;
    show(m_enableAction, TR("Enabled"), TR("Enable or temporarily disable this #HARLEN_CLIENT"));
    show(m_connectNowAction, isPassive ? TR("Check In") : TR("Reconnect Now"),
         TR("Cause this #HARLEN_CLIENT to connect to the server now"));
    show(m_detectProxyAction, TR("Detect Proxy Settings"), TR("Redetect proxy configuration"));
    show(m_uninstallAction, TR("Uninstall"), TR("Uninstall this #HARLEN_CLIENT"));
    m_uninstallAction.setConfirmation(
        MomentaryActionState::Idle,
        TR("Are you sure you would like to remove the #PRODUCT #HARLEN_CLIENT from this machine?"),
        ActionAttributes::PlainText);
}

void HarlenClientDirect::describe() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::recomputeDescription");
    const std::string host = getSiteSetting("WWWHOST");
    const auto text = [&] {
        if (!m_enableAction.isRunning().getValue())
            return TR("#COMPANY #HARLEN_CLIENT is currently disabled for \n%1$s.", host);
        if (m_connectionType.getValue() == HarlenClientConnectionType::Passive)
            return m_passiveAvailable.getValue()
                       ? TR("#COMPANY #HARLEN_CLIENT available for \n%1$s", host)
                       : TR("#COMPANY #HARLEN_CLIENT unavailable for \n%1$s", host) + "\n" +
                             m_passiveAvailable.getValueText();
        switch (m_state.getValue()) {
            case HarlenClientState::Disconnected:
                return TR("#COMPANY #HARLEN_CLIENT disconnected from \n%1$s", host);
            case HarlenClientState::Connecting:
                return TR("#COMPANY #HARLEN_CLIENT connecting to \n%1$s", host);
            case HarlenClientState::Connected:
                return TR("#COMPANY #HARLEN_CLIENT connected to \n%1$s", host);
            case HarlenClientState::Uninstalled:
                return TR("#COMPANY #HARLEN_CLIENT unharlned.\n%1$s", host);
        }
        return std::string();
    };
    m_description.set(text());
}

void HarlenClientDirect::unharl(const std::string& reason) {
    m_state.set(HarlenClientState::Uninstalled, reason);
}

void HarlenClientDirect::spawnSession(const wire::SpawnHarlenClientSupportSessionDetails& details) {
    m_sessionClient.spawnSession(*details.supportSessionStartInfo);
}

void HarlenClientDirect::launchEndpointJob(const std::string& job) {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::launchEndpointJob");
    m_jobs.launchEndpointJob(job);
}

// Enable

HarlenClientDirect::EnableAction::EnableAction(HarlenClientDirect& agent) : m_agent(agent) {
    setAvailability(Availability::Hidden, {});
    offerIn(*this, agent.m_state, {HarlenClientState::Connected, HarlenClientState::Disconnected},
            Availability::Busy);
}

void HarlenClientDirect::EnableAction::start() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::EnableAction::start");
    if (!isOffered(*this))
        return;
    m_agent.m_logic.setEnabled();
    markRunning();
}

void HarlenClientDirect::EnableAction::stop() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::EnableAction::stop");
    if (!isOffered(*this))
        return;
    m_agent.m_logic.setDisabled();
    finish_p({});
}

// Connect now

HarlenClientDirect::ConnectNowAction::ConnectNowAction(HarlenClientDirect& agent) : m_agent(agent) {
    offerIn(*this, agent.m_state, {HarlenClientState::Disconnected}, Availability::Hidden);
}

void HarlenClientDirect::ConnectNowAction::start(bool reportResult) {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::ConnectNowAction::start");
    if (!isOffered(*this))
        return;
    m_isReportWanted = reportResult;
    if (m_agent.m_connectionType.getValue() == HarlenClientConnectionType::Passive)
        m_agent.m_logic.checkIn();
    else
        m_agent.m_logic.setEnabled();
    m_agent.m_enableAction.start();
}

void HarlenClientDirect::ConnectNowAction::report(CheckInResult result) {
    if (!m_isReportWanted)
        return;
    switch (result) {
        case CheckInResult::Succeeded:
            return eventPassiveResult.emit(PassiveResult::Succeeded);
        case CheckInResult::Failed:
            return eventPassiveResult.emit(PassiveResult::Failed);
        case CheckInResult::NowActive:
            return eventPassiveResult.emit(PassiveResult::NowActive);
    }
}

// Detect proxy

HarlenClientDirect::DetectProxyAction::DetectProxyAction(HarlenClientDirect& agent)
    : m_search(agent.m_factory) {
    offerIn(*this, agent.m_state, {HarlenClientState::Disconnected}, Availability::Hidden);
    m_search.eventFinished.connect(
        &m_slots, [this] { setBusy(false); }, agent.m_context.getCallDelegator());
}

void HarlenClientDirect::DetectProxyAction::start() {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::DetectProxyAction::start");
    if (!isOffered(*this))
        return;
    setBusy(true);
    m_search.startForUser();
}

// Uninstall

HarlenClientDirect::UninstallAction::UninstallAction(HarlenClientDirect& agent) : m_agent(agent) {
    setAvailability(Availability::Hidden, {});
    offerIn(*this, agent.m_state, {HarlenClientState::Connected, HarlenClientState::Disconnected},
            Availability::Disabled);
    // Users aren't offered it at all. The program itself starts it when it is removed from the
    // machine.
    availability().addChild(std::make_unique<StateAdapter<bool, Availability>>(
        &constantState(false), Availability::Hidden,
        [](bool isOffered) { return isOffered ? Availability::Enabled : Availability::Hidden; }));
}

void HarlenClientDirect::UninstallAction::start(bool force) {
    TRACE(HARLEN_CLIENT, DBG1, "HarlenClientDirect::UninstallAction::start");
    if (!force && !isOffered(*this))
        return;
    markRunning();
    m_agent.m_logic.externalRequestUnharl();
}
