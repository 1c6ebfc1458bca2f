#pragma once

#include <mutex>
#include <string>
#include <utility>

#include "agent/common/harlen_client.h"
#include "state/state_simple.h"

// An agent without a will of its own, to test what shows and operates one. What it is asked to do
// it only notes, and it looks as the test wants:
//
//     TestHarlenClient agent;
//     agent.state().set(HarlenClientState::Connected, "since noon");
//     agent.enableAction().markRunning();
//     ...
//     EXPECT_EQ(agent.takeNotes(), "disable; ");
class TestHarlenClient : public HarlenClient {
public:
    std::string takeNotes() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_notes, {});
    }

    void ready() override { note("ready"); }

    StateSimple<HarlenClientState>& state() const override { return m_state; }
    StateSimple<HarlenClientConnectionType>& connectionType() const override {
        return m_connectionType;
    }
    StateSimple<bool>& passiveAvailable() const override { return m_passiveAvailable; }
    StateSimple<std::string>& description() const override { return m_description; }
    StateSimple<bool>& vorlaNotificationEnabled() const override { return m_notification; }
    StateSimple<bool>& vorlaAuthorizationEnabled() const override { return m_authorization; }
    StateSimple<bool>& vorlaScheduleEnabled() const override { return m_schedule; }

    EnableAction& enableAction() override { return m_enable; }
    ConnectNowAction& connectNowAction() override { return m_connectNow; }
    DetectProxyAction& detectProxyAction() override { return m_detectProxy; }
    UninstallAction& uninstallAction() override { return m_uninstall; }

    void submitConsoleStats(const wire::HarlenClient& record) override {
        note("stats of " + *record.consoleUser);
    }
    void requestSendStats() override { note("requestSendStats"); }

private:
    void note(const std::string& what) {
        const std::lock_guard lock(m_mutex);
        m_notes += what + "; ";
    }

    template <class Action>
    struct Noting : Action {
        explicit Noting(TestHarlenClient& client) : agent(client) {}
        void cancel() override { agent.note(this->name() + ".cancel"); }
        bool isCancelable() override { return true; }

        TestHarlenClient& agent;
    };
    struct Enable : Noting<EnableAction> {
        using Noting::Noting;
        void start() override { agent.note("enable"); }
        void stop() override { agent.note("disable"); }
    };
    struct ConnectNow : Noting<ConnectNowAction> {
        using Noting::Noting;
        void start(bool report) override { agent.note(report ? "connect and report" : "connect"); }
    };
    struct DetectProxy : Noting<DetectProxyAction> {
        using Noting::Noting;
        void start() override { agent.note("detect proxy"); }
    };
    struct Uninstall : Noting<UninstallAction> {
        using Noting::Noting;
        void start(bool force) override { agent.note(force ? "force uninstall" : "uninstall"); }
    };

    std::mutex m_mutex;
    std::string m_notes;

    mutable StateSimple<HarlenClientState> m_state{"hc-state"};
    mutable StateSimple<HarlenClientConnectionType> m_connectionType{
        "hc-connectionType", HarlenClientConnectionType::Active};
    mutable StateSimple<bool> m_passiveAvailable{"hc-passiveAvailable"};
    mutable StateSimple<std::string> m_description{"hc-description"};
    mutable StateSimple<bool> m_notification{"hc-vorlaNotificationEnabled"};
    mutable StateSimple<bool> m_authorization{"hc-vorlaAuthorizationEnabled"};
    mutable StateSimple<bool> m_schedule{"hc-vorlaScheduleEnabled"};

    Enable m_enable{*this};
    ConnectNow m_connectNow{*this};
    DetectProxy m_detectProxy{*this};
    Uninstall m_uninstall{*this};
};
