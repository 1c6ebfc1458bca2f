#include "agent/session/client_handler.h"

#include <algorithm>
#include <functional>
#include <limits>

#include "agent/archive/archivers.h"
#include "agent/update/updater_client.h"
#include "laspio/socket_event_loop.h"
#include "platform/environment.h"
#include "text/escaped_text.h"
#include "text/strings.h"
#include "wire/session_start_info.h"

namespace harlen {
namespace {

constexpr int64_t longestTimer = std::numeric_limits<int>::max() / 1000;  // seconds

// For keys and tokens in the log.
const char* masked(const std::string& secret) {
    return secret.empty() ? "" : "****";
}

std::string deployTimeInfo(const HarlenClientSettings& settings) {
    try {
        dato::mo::AttributeSet<wire::HarlenClientDeployTimeInfo> all;
        all.setAll();
        return HarlenClientDeployTimeInfoStableArchiver().save(settings.deployTimeInfo(), all);
    } catch (const dato::ar::UnarchiveError& error) {
        LOG(HARLEN_CLIENT, ERROR) << "failed to read the deploy-time information -- "
                                  << error.what();
        return {};
    }
}

nlohmann::json scopedSystemId(const HarlenClientSettings& settings) {
    try {
        return settings.scopedSystemId();
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "failed to get scoped_system_id -- " << error.what();
        return nullptr;
    }
}

// The session's program has to find its own way to the appliance. It doesn't know the proxy that
// was entered for the agent.
std::string withManualProxy(const std::string& startInfo, CConnectionFactory& factory) {
    if (trim(startInfo).empty())
        return startInfo;
    const auto manual = factory.manualProxyConfiguration();
    auto info = manual ? SupportSessionStartInfo::decode(startInfo) : std::nullopt;
    if (!info || info->proxy.proxy.scheme != net::ProxyServer::Invalid)
        return startInfo;
    info->proxy = *manual;
    return info->encode();
}

}  // namespace

ThinHarlenClientHandler::ThinHarlenClientHandler(HarlenClientLogicInterface& logic,
                                                 HarlenClientEvents& events, Wakeups& wakeups,
                                                 SessionResult& result)
    : ThinMessageProtocolHandler(60'000),
      m_logic(logic),
      m_events(events),
      m_wakeups(wakeups),
      m_result(result),
      m_settings(logic.settings()) {
    m_config.connectionType.set(HarlenClientConnectionType::Active);
    m_result.end.trouble = "the connection ends before the appliance has answered the log-in";
}

ThinHarlenClientHandler::~ThinHarlenClientHandler() {
    if (eventLoop())
        eventLoop()->stop();
}

template <class Signal, class Slot>
void ThinHarlenClientHandler::listen(Signal& signal, Slot slot) {
    signal.connect(&m_slots, std::bind_front(slot, this),
                   eventLoop()->runnableContext().getCallDelegator(),
                   signals::Delivery::AlwaysQueued);
}

void ThinHarlenClientHandler::onStart(laspio::Stream& stream) {
    messageDeframed.connect(&m_slots, [this](const ThinProtocolMessage& message) {
        m_session.processMessage(message);
    });
    m_session.sendRequested.connect(&m_slots,
                                    [this](const auto& message) { writeMessage(message); });

    m_session.quitReceived.connect(&m_slots, [this] { m_result.isQuit = true; });

    m_pingTimer = createTimer();
    m_pingTimer->setName("ping");
    m_pingTimer->eventFired.connect(&m_slots, [this] {
        TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onPingTimeout");
        m_session.sendPing();
    });
    m_addressTimer = createTimer();
    m_addressTimer->setName("address");
    m_addressTimer->eventFired.connect(
        &m_slots, [this, &socket = *stream.socket()] { checkAddress(socket); });
    m_addressTimer->restart(5000);
    m_upgradeDelayTimer = createTimer();
    m_upgradeDelayTimer->setName("UpgradeStatusReset");
    m_upgradeDelayTimer->setSingleShot(true);
    m_upgradeDelayTimer->eventFired.connect(&m_slots, [this] {
        LOG(HARLEN_CLIENT, INFO) << "Upgrade delay alarm fired, resetting upgrade status.";
        notifyUpgradeStatus();
    });
    // An appliance may answer pings and still be unable to say more.
    m_loginTimer = createTimer();
    m_loginTimer->setName("login");
    m_loginTimer->setSingleShot(true);
    m_loginTimer->eventFired.connect(&m_slots, [this] {
        LOG(HARLEN_CLIENT, WARNING) << "The appliance doesn't answer the login";
        closeConnection();
    });
    m_loginTimer->restart(300'000);

    // Not queued: the appliance's next messages may have come in the same read.
    m_session.harlen.eventAuthenticateSuccess.connect(&m_slots, [this] { listenToAll(); });
    listen(m_session.harlen.eventAuthenticateSuccess, &Self::onAuthenticateSuccess);
    listen(m_session.harlen.eventAuthenticateFailure, &Self::onAuthenticateFailure);
    listen(m_session.harlen.eventUnharl, &Self::onUnharl);

    m_session.start();
    logIn(stream.socket()->getLocalAddress());
    notifyUpgradeStatus();
    setPingInterval(60);
}

void ThinHarlenClientHandler::onTimeout() {
    m_result.isSilent = true;
    // Perhaps it was carried away asleep, or a new cable or VPN has taken over its ways.
    m_result.end.hasMoved |= computeNetworkFingerprint() != m_network;
    m_result.end.isDone |= isPassive() && !m_isReportOwed;  // for which it is the usual end
}

void ThinHarlenClientHandler::logIn(const std::string& localAddress) {
    const CAutoUpdaterClient updater(m_settings.db());
    m_session.harlen.sendAuthenticate(m_settings.authKey(), getComputerName(), localAddress,
                                      updater.clientVersion().toString(), updater.updateToken(),
                                      deployTimeInfo(m_settings), CEnvironment::GetPlatformName(),
                                      scopedSystemId(m_settings));
}

void ThinHarlenClientHandler::listenToAll() {
    if (m_accounts)
        return;
    m_loginTimer->stop();
    m_accounts = std::make_unique<AccountRequests>(m_session, eventLoop()->runnableContext());
    m_accounts->eventWorkingChanged.connect(&m_slots, [this] { limitSilence(); });

    listen(m_session.harlen.eventStartSession, &Self::onStartSession);
    listen(m_session.harlen.eventRequestStatsUpdate, &Self::onRequestStatsUpdate);
    listen(m_session.harlen.eventConfigUpdate, &Self::onConfigUpdate);
    listen(m_session.harlen.eventBroadcastWakeup, &Self::onBroadcastWakeup);
    listen(m_session.harlen.eventDeliverEndpointJob, &Self::onDeliverEndpointJob);
    listen(m_session.versioning.eventBeginUpgrade, &Self::onBeginUpgrade);

    listen(m_events.eventUploadStats, &Self::onStatsUpdateReadyToUpload);
    listen(m_events.eventDisconnect, &Self::onDisconnect);
    listen(m_events.eventUnharlToServer, &Self::onSendUnharlToServer);
    listen(m_events.eventUpgradeStatus, &Self::onUpgradeStatusChanged);
}

void ThinHarlenClientHandler::onAuthenticateSuccess(const std::string& key,
                                                    const std::string& updateToken) try {
    const std::string oldKey = m_settings.authKey();
    LOG(HARLEN_CLIENT, INFO) << "Authentication successful using key [" << masked(oldKey) << "]";
    if (!key.empty() && key != oldKey) {
        LOG(HARLEN_CLIENT, INFO) << "Server gave us a new key [" << masked(key) << "]";
        if (!m_settings.setAuthKey(key))
            LOG(HARLEN_CLIENT, ERROR) << "can't store the key yet -- without it this machine is "
                                         "another endpoint from the next start on";
    }
    m_settings.clearDeployTimeInfo();

    CAutoUpdaterClient updater(m_settings.db());
    const std::string oldToken = updater.updateToken();
    if (updateToken.empty()) {
        LOG(HARLEN_CLIENT, ERROR) << "No update token received from server!";
    } else if (updateToken != oldToken) {
        LOG(HARLEN_CLIENT, NOTICE) << "Updated update token from [" << masked(oldToken) << "] to ["
                                   << masked(updateToken) << "]";
        updater.setUpdateToken(updateToken);
    }

    if (m_settings.externalUninstallState() == Removal::Requested) {
        m_session.harlen.sendUnharl("");
        m_settings.setExternalUninstallState(Removal::ServerInformed);
    }
    m_result.loginTime = clocks::monotonicSeconds();
    m_events.eventConnectionState.emit(HarlenClientState::Connected);
} catch (const std::exception& error) {
    // The appliance would count on an agent that doesn't know it is connected.
    LOG(HARLEN_CLIENT, ERROR) << "failed to complete the login -- " << error.what();
    closeConnection();
}

void ThinHarlenClientHandler::onAuthenticateFailure(const std::string& reason) {
    m_result.end.isRefused = true;
    m_result.end.trouble = "the appliance refuses the agent's key: " + reason;
    closeConnection();  // first, since the settings may be out of reach
    LOG(HARLEN_PROTOCOL, WARNING) << "Failed to authenticate using key ["
                                  << masked(m_settings.authKey()) << "] with reason " << reason;
    if (m_settings.unharlOnAuthFailure())
        onUnharl(reason);
}

void ThinHarlenClientHandler::onUnharl(const std::string& reason) {
    LOG(HARLEN_CLIENT, INFO) << "Unharlning client from server with reason: " << reason;
    m_events.eventUnharl.emit("");
    m_result.end.isDone = true;
    closeConnection();
}

void ThinHarlenClientHandler::onStartSession(const std::string& key, QuietMode quietMode,
                                             const std::string& startInfo) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onStartSession");
    wire::SpawnHarlenClientSupportSessionDetails details;
    details.supportSessionKey.set(key);
    details.quietUi.set(quietMode);
    if (!startInfo.empty())
        details.supportSessionStartInfo.set(
            withManualProxy(startInfo, m_logic.processInterface().connectionFactory()));
    m_events.eventSpawnSession.emit(details);
}

void ThinHarlenClientHandler::onRequestStatsUpdate() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onRequestStatsUpdate");
    if (!m_config.statsUpdateAttributes->any())
        return;
    m_isReportOwed = true;
    m_events.eventStatsRequested.emit(*m_config.statsUpdateAttributes);
}

void ThinHarlenClientHandler::onConfigUpdate(const std::string& text) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onConfigUpdate");
    const wire::HarlenClientConfig news = HarlenClientConfigStableArchiver().load(text);
    dato::mo::AttributeSet<wire::HarlenClientConfig> changed;
    markSetAttributes(news, changed);
    copyAttributes(m_config, news, changed);

    if (*m_config.serverPingFrequency > 0)
        setPingInterval(*m_config.serverPingFrequency);
    limitSilence();
    m_events.eventConfigChanged.emit(m_config);
}

void ThinHarlenClientHandler::onBroadcastWakeup(const std::string& addresses,
                                                const std::string& password) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onBroadcastWakeup");
    std::vector<net::Bytes> cards;
    for (const std::string& text : escapedTextToVector(addresses)) {
        net::Bytes address;
        if (net::parseMacAddress(text, address) && address.size() == 6)
            cards.push_back(address);
    }
    m_wakeups.wake(std::move(cards), password);
}

void ThinHarlenClientHandler::onDeliverEndpointJob(const std::string& job) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onDeliverEndpointJob");
    m_events.eventEndpointJob.emit(job);
}

void ThinHarlenClientHandler::onBeginUpgrade(const std::string& protocol, bool reset) {
    m_events.eventUpgradeRequested.emit(protocol, reset);
}

void ThinHarlenClientHandler::onStatsUpdateReadyToUpload(
    const wire::HarlenClient& record, const HarlenClientEvents::StatsSelection& selection) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onStatsUpdateReadyToUpload");
    m_isReportOwed = false;
    if (selection.any())
        m_session.harlen.sendStatsUpdate(HarlenClientStableArchiver().save(record, selection));
    else
        LOG(NONE, INFO) << "not sending empty stats";
    if (isPassive())
        leave();
}

void ThinHarlenClientHandler::onDisconnect() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onDisconnect");
    leave();
}

// The appliance has to learn which accounts have the new passwords that it gave them.
void ThinHarlenClientHandler::leave() {
    m_result.end.isDone = true;
    m_accounts->afterwards([this] { closeConnection(); });
}

// Long before a ping fails. When a cable is pulled out and put back, the address is soon there
// again.
void ThinHarlenClientHandler::checkAddress(const CTCPSocket& socket) {
    const bool wasMissing = std::exchange(m_isAddressMissing, socket.hasLostItsAddress());
    if (!wasMissing || !m_isAddressMissing)
        return;
    LOG(HARLEN_CLIENT, NOTICE) << "The machine has lost the address " << socket.getLocalAddress()
                               << " of its connection";
    m_result.end.hasMoved = true;
    closeConnection();
}

// After how many seconds a silent appliance is left.
int ThinHarlenClientHandler::patience() const {
    if (m_isFarewellSent)
        return 5;  // which it has to say something more
    if (isPassive() && !m_accounts->isWorking())
        return 10;
    return m_pingInterval;
}

void ThinHarlenClientHandler::onSendUnharlToServer() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onSendUnharlToServer");
    m_session.harlen.sendUnharl("");
    m_result.end.isDone = m_isFarewellSent = true;
    limitSilence();
}

void ThinHarlenClientHandler::onUpgradeStatusChanged(HarlenClientUpgradeStatus status) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::onUpgradeStatusChanged");
    m_upgradeStatus = status;
    notifyUpgradeStatus();
}

void ThinHarlenClientHandler::setPingInterval(uint64_t seconds) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::setPingInterval");
    const int interval = int(std::clamp<uint64_t>(seconds, 30, longestTimer));
    if (interval == m_pingInterval)
        return;
    m_pingInterval = interval;
    m_pingTimer->restart(1000 * (interval - std::min(interval / 2, 30)));
    limitSilence();
    m_session.sendPing();
}

void ThinHarlenClientHandler::notifyUpgradeStatus() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::ThinHarlenClientHandler::notifyUpgradeStatus");
    enum { Delayed = 0, Running = 1, Possible = 2 } status = Running;
    if (m_upgradeStatus != HarlenClientUpgradeStatus::Running) {
        const int64_t now = clocks::wallSeconds();
        const int64_t end = CAutoUpdaterClient(m_settings.db()).autoUpdateDelayTimestamp();
        status = end > now ? Delayed : Possible;
        // If it fires early it is set again.
        if (status == Delayed)
            m_upgradeDelayTimer->restart(1000 * int(end - now + 1));
        else
            m_upgradeDelayTimer->stop();
    }
    m_session.sendEnvironmentValue(ENV_HARLEN_CLIENT_UPGRADE_STATUS, std::to_string(status), true);
}

}  // namespace harlen
