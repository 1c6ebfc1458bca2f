#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "agent/common/events.h"
#include "agent/common/logic_interface.h"
#include "agent/session/account_requests.h"
#include "agent/session/thin_session.h"
#include "agent/session/wakeups.h"
#include "net/present_network.h"
#include "thin/message_handler.h"

namespace harlen {

// What came of a connection.
struct SessionResult {
    ConnectionEnd end;
    std::optional<int64_t> loginTime;  // monotonic seconds; none: the appliance didn't let it in
    bool isSilent = false;             // the appliance has said nothing for too long
    bool isQuit = false;               // the appliance has left
};

// The agent on one connection to the appliance: logs in, keeps the connection alive, does what the
// appliance says and tells it what the agent has to say.
//
// Most of that is the business of others, who hear and speak through the hub. Whatever is asked
// runs as an event of the loop, so what one message brings about can't spoil the next. The loop
// ends with the handler.
class ThinHarlenClientHandler : public ThinMessageProtocolHandler {
public:
    // All have to outlive it. `wakeups` goes on waking machines when the connection has ended.
    ThinHarlenClientHandler(HarlenClientLogicInterface& logic, HarlenClientEvents& events,
                            Wakeups& wakeups, SessionResult& result);
    ~ThinHarlenClientHandler() override;

    void onStart(laspio::Stream& stream) override;
    void onTimeout() override;

private:
    using Self = ThinHarlenClientHandler;

    template <class Signal, class Slot>
    void listen(Signal& signal, Slot slot);
    void listenToAll();
    void logIn(const std::string& localAddress);

    // From the appliance
    void onAuthenticateSuccess(const std::string& key, const std::string& updateToken);
    void onAuthenticateFailure(const std::string& reason);
    void onUnharl(const std::string& reason);
    void onStartSession(const std::string& key, QuietMode quietMode, const std::string& startInfo);
    void onRequestStatsUpdate();
    void onConfigUpdate(const std::string& text);
    void onBroadcastWakeup(const std::string& addresses, const std::string& password);
    void onDeliverEndpointJob(const std::string& job);
    void onBeginUpgrade(const std::string& protocol, bool reset);

    // From the agent
    void onStatsUpdateReadyToUpload(const wire::HarlenClient& record,
                                    const HarlenClientEvents::StatsSelection& selection);
    void onDisconnect();
    void onSendUnharlToServer();
    void onUpgradeStatusChanged(HarlenClientUpgradeStatus status);

    void leave();
    void checkAddress(const CTCPSocket& socket);
    int patience() const;
    void limitSilence() { setStreamReadTimeout(1000 * int64_t(patience())); }
    void setPingInterval(uint64_t seconds);
    void notifyUpgradeStatus();
    bool isPassive() const {
        return *m_config.connectionType == HarlenClientConnectionType::Passive;
    }

    HarlenClientLogicInterface& m_logic;
    HarlenClientEvents& m_events;
    Wakeups& m_wakeups;
    SessionResult& m_result;
    HarlenClientSettings& m_settings;
    ThinHarlenClientSession m_session;
    wire::HarlenClientConfig m_config;  // as all updates together have it
    std::unique_ptr<laspio::SELTimer> m_loginTimer;
    std::unique_ptr<laspio::SELTimer> m_pingTimer;
    int m_pingInterval = 0;  // seconds
    std::unique_ptr<laspio::SELTimer> m_addressTimer;
    bool m_isAddressMissing = false;
    const std::string m_network = computeNetworkFingerprint();  // of the log-in
    bool m_isFarewellSent = false;
    bool m_isReportOwed = false;  // the appliance has asked for it
    std::unique_ptr<laspio::SELTimer> m_upgradeDelayTimer;
    HarlenClientUpgradeStatus m_upgradeStatus = HarlenClientUpgradeStatus::None;
    std::unique_ptr<AccountRequests> m_accounts;  // once the appliance has accepted the login
    signals::has_slots m_slots;                   // last
};

}  // namespace harlen
