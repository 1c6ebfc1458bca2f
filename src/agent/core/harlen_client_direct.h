#pragma once

#include <memory>
#include <string>

#include "agent/common/harlen_client.h"
#include "agent/core/logic.h"
#include "agent/jobs/endpoint_jobs.h"
#include "agent/support/session_client.h"
#include "state/state_simple.h"

// The agent itself, in the service: its logic, with the states and actions by which others see and
// operate it, and what the logic asks of the process.
//
//     HarlenClientDirect agent(context, factory, settings);
//     agent.eventRespawn.connect(...);
//     agent.ready();     // from here on it connects, and speaks the language loaded by now
//
// It belongs to the thread of the context's queue.
class HarlenClientDirect : public HarlenClient, private harlen::HarlenClientProcessInterface {
public:
    // All three have to outlive it.
    HarlenClientDirect(ev::ContextInterface& context, CFennorConnectionFactory& factory,
                       AConfigDB& db);
    ~HarlenClientDirect() override;

    // The agent wants to be started afresh.
    signals::signal<> eventRespawn;
    // On the thread of the upgrade:
    signals::signal<FennorVersion> eventAboutToUpgrade;
    signals::signal<> eventTerminateForUpgrade;

    harlen::HarlenClientLogic& logic() { return m_logic; }
    harlen::HarlenClientSettings& settings() { return m_settings; }
    harlen::SessionClient& sessionClient() { return m_sessionClient; }

    void ready() override;
    // Whether a passive agent can check in, or why not.
    void setPassiveAvailable(bool isAvailable, const std::string& reason = {}) {
        m_passiveAvailable.set(isAvailable, reason);
    }
    // Tells about it anew, when the process has begun to speak another language.
    void speak();

    const StateBase<HarlenClientState>& state() const override { return m_state; }
    const StateBase<HarlenClientConnectionType>& connectionType() const override {
        return m_connectionType;
    }
    const StateBase<bool>& passiveAvailable() const override { return m_passiveAvailable; }
    const StateBase<std::string>& description() const override { return m_description; }
    const StateBase<bool>& vorlaNotificationEnabled() const override {
        return m_notificationEnabled;
    }
    const StateBase<bool>& vorlaAuthorizationEnabled() const override {
        return m_authorizationEnabled;
    }
    const StateBase<bool>& vorlaScheduleEnabled() const override { return m_scheduleEnabled; }

    HarlenClient::EnableAction& enableAction() override { return m_enableAction; }
    HarlenClient::ConnectNowAction& connectNowAction() override { return m_connectNowAction; }
    HarlenClient::DetectProxyAction& detectProxyAction() override { return m_detectProxyAction; }
    HarlenClient::UninstallAction& uninstallAction() override { return m_uninstallAction; }

    void submitConsoleStats(const wire::HarlenClient& record) override {
        m_logic.stats().submit(record);
    }
    void requestSendStats() override { m_logic.stats().repeatRequest(); }

private:
    class EnableAction final : public HarlenClient::EnableAction {
    public:
        explicit EnableAction(HarlenClientDirect& agent);
        void start() override;
        void stop() override;

    private:
        HarlenClientDirect& m_agent;
    };

    class ConnectNowAction final : public HarlenClient::ConnectNowAction {
    public:
        explicit ConnectNowAction(HarlenClientDirect& agent);
        void start(bool reportResult) override;
        void report(CheckInResult result);

    private:
        HarlenClientDirect& m_agent;
        bool m_isReportWanted = false;
    };

    class DetectProxyAction final : public HarlenClient::DetectProxyAction {
    public:
        explicit DetectProxyAction(HarlenClientDirect& agent);
        void start() override;

    private:
        signals::has_slots m_slots;
        harlen::ProxySearch m_search;  // last
    };

    class UninstallAction final : public HarlenClient::UninstallAction {
    public:
        explicit UninstallAction(HarlenClientDirect& agent);
        void start(bool force) override;

    private:
        HarlenClientDirect& m_agent;
    };

    // For the logic
    CFennorConnectionFactory& connectionFactory() override { return m_factory; }
    ev::ContextInterface& eventContext() override { return m_context; }
    bool isDrone() const override { return false; }
    void updateHandedToDroneManager() override {}
    void spawnSession(const wire::SpawnHarlenClientSupportSessionDetails& details) override;
    void launchEndpointJob(const std::string& job) override;
    void respawn() override { eventRespawn.emit(); }
    void unharl(const std::string& reason) override;
    void aboutToUpgrade(const FennorVersion& version) override {
        eventAboutToUpgrade.emit(version);
    }
    void terminateForUpgrade() override { eventTerminateForUpgrade.emit(); }
    void onCheckInFinished(CheckInResult result) override { m_connectNowAction.report(result); }
    void onConnectionStateChanged(HarlenClientState state) override { m_state.set(state, {}); }
    void onConfigApplied() override { refresh(m_settings); }

    void housekeeping();
    void refresh(const harlen::HarlenClientSettings& now);
    void label();
    void describe();

    ev::ContextInterface& m_context;
    CFennorConnectionFactory& m_factory;
    harlen::HarlenClientSettings m_settings;

    StateSimple<HarlenClientState> m_state{"hc-state"};
    StateSimple<HarlenClientConnectionType> m_connectionType{"hc-connectionType"};
    StateSimple<bool> m_passiveAvailable{"hc-passiveAvailable", true};
    StateSimple<std::string> m_description{"hc-description"};
    StateSimple<bool> m_notificationEnabled{"hc-vorlaNotificationEnabled", true};
    StateSimple<bool> m_authorizationEnabled{"hc-vorlaAuthorizationEnabled", true};
    StateSimple<bool> m_scheduleEnabled{"hc-vorlaScheduleEnabled", true};

    EnableAction m_enableAction{*this};
    ConnectNowAction m_connectNowAction{*this};
    DetectProxyAction m_detectProxyAction{*this};
    UninstallAction m_uninstallAction{*this};

    harlen::SessionClient m_sessionClient;
    harlen::HarlenClientEndpointJobProcessor m_jobs;
    harlen::HarlenClientLogic m_logic;
    std::unique_ptr<ev::Timer> m_housekeepingTimer;
    signals::has_slots m_slots;  // last
};
