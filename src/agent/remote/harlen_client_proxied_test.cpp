#include "agent/remote/harlen_client_proxied.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <optional>

#include "agent/remote/harlen_client_proxied_server.h"
#include "agent/remote/testing.h"
#include "dato/rp/testing.h"
#include "host/test_process.h"
#include "host/testing.h"
#include "host/user.h"
#include "log/config.h"
#include "state/testing.h"

using dato::rp::Call;
using testing::ElementsAre;
namespace names = harlen::remote::names;

namespace {

// What a process of the user has of the service. It lives on the test's thread.
struct User {
    User() { transport.connect("agent"); }

    ev::RunnableContext context;
    TransportClientIPC transport{context};
    dato::rp::Client client{transport};
};

// A service that dies of the request with this number.
void serveUntil(int lastRequest, const std::function<void()>& ready) {
    dato::rp::TestServer service;
    TestHarlenClient agent;
    const HarlenClientProxiedServer shown(agent, service.server);
    signals::has_slots slots;
    service.transport.eventMessageReceived.connect(&slots, [&] {
        if (--lastRequest == 0)
            raise(SIGKILL);
    });
    service.run(ready);
}

// The first test: it starts processes, so no thread may have run in this one. The service dies
// while a mirror is made and, after some thirty requests, while one waits for an answer.
TEST(Proxied, hearsAtOnceOfTheEndOfTheService) {
    const host::TestHost machine;
    bool isMade = false;
    for (int lastRequest = 1; !isMade; lastRequest += 6) {
        const host::TestProcess service([&](const auto& ready) { serveUntil(lastRequest, ready); });
        User user;
        bool isDisconnected = false;
        signals::has_slots slots;
        user.transport.eventDisconnected.connect(&slots, [&] { isDisconnected = true; });

        const auto start = std::chrono::steady_clock::now();
        const auto use = [&] {
            HarlenClientProxied mirror(user.client);
            isMade = true;
            while (true)
                mirror.enableAction().isCancelable();
        };
        EXPECT_THROW(use(), std::runtime_error);
        while (!isDisconnected)
            user.context.exec({std::chrono::milliseconds(1)});
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
    }
}

// Service and user in one process, for a test that looks at both sides.
class ProxiedTest : public testing::Test {
protected:
    // What has been published until now has reached the user.
    void settle() {
        Call<void()>(m_user.client, "sync")();
        m_user.context.processEvents();
        m_user.context.processEvents();
    }
    void setConsoleUser(const std::string& name) {
        m_machine.set({{"consoleSession", 2}, {"sessions", {{{"id", 2}, {"user", name}}}}});
    }

    host::TestHost m_machine;
    TestHarlenClient m_agent;
    TestContext m_context;
    dato::rp::Server m_server{m_context};
    TransportServerIPC& m_transport = m_server.transport();
    const std::unique_ptr<dato::rp::Server::Bind> m_sync = m_server.createBind("sync", [] {});
    std::optional<HarlenClientProxiedServer> m_shown{std::in_place, m_agent, m_server};
    const bool m_isListening = (m_transport.listen("agent", FilePerms::ownerOnly()), true);
    User m_user;
};

TEST_F(ProxiedTest, showsWhatTheAgentDoes) {
    m_agent.connectionType().set(HarlenClientConnectionType::Passive);
    m_agent.passiveAvailable().set(true);
    m_agent.description().set("connecting to \nexample.com");
    m_agent.vorlaAuthorizationEnabled().set(true);
    m_agent.state().set(HarlenClientState::Connecting, "the reason");

    const HarlenClientProxied mirror(m_user.client);
    EXPECT_EQ(mirror.state().getValue(), HarlenClientState::Disconnected);
    EXPECT_EQ(mirror.connectionType().getValue(), HarlenClientConnectionType::Active);
    EXPECT_TRUE(mirror.vorlaScheduleEnabled().getValue());

    const Heard state(mirror.state());
    settle();
    EXPECT_EQ(mirror.state().getName(), "hc-state");
    EXPECT_EQ(mirror.connectionType().getValue(), HarlenClientConnectionType::Passive);
    EXPECT_TRUE(mirror.passiveAvailable().getValue());
    EXPECT_EQ(mirror.description().getValue(), "connecting to \nexample.com");
    EXPECT_FALSE(mirror.vorlaNotificationEnabled().getValue());
    EXPECT_TRUE(mirror.vorlaAuthorizationEnabled().getValue());
    EXPECT_FALSE(mirror.vorlaScheduleEnabled().getValue());

    m_agent.state().set(HarlenClientState::Connected);
    m_agent.state().setText("another reason");
    m_agent.description().set("");
    settle();
    EXPECT_THAT(state,
                ElementsAre("1", "0->1 ''->'the reason'", "2", "1->2 'the reason'->'the reason'",
                            "2->2 'the reason'->'another reason'"));

    const tavlo::Capture log(tavlo::Category::NONE);
    m_shown.reset();
    settle();
    EXPECT_TRUE(log.contains("unsubscribe: [StateReflector:hc-state:changed] reason: 1"));
    EXPECT_EQ(mirror.state().getValue(), HarlenClientState::Connected);
}

// A slot that hears of the change first changes the state once more.
TEST_F(ProxiedTest, endsWithTheLastOfNestedChanges) {
    signals::has_slots slots;
    m_agent.description().eventValueChanged.connect(&slots, [this](const std::string& text) {
        if (text == "first")
            m_agent.description().set("last");
    });
    m_agent.description().set("first");
    const HarlenClientProxied mirror(m_user.client);
    settle();
    EXPECT_EQ(mirror.description().getValue(), "last");
}

TEST_F(ProxiedTest, showsTheActions) {
    HarlenClient::EnableAction& enable = m_agent.enableAction();
    HarlenClient::UninstallAction& uninstall = m_agent.uninstallAction();
    enable.markRunning();
    enable.setAppearanceForAllStates(
        ActionAttributes().text("Enabled|").iconText("icon").toolTip("Disable \\ this"));
    uninstall.setAvailability(Availability::Disabled, "not now");
    uninstall.setConfirmation(MomentaryActionState::Idle, "Remove \"Tools & Co\"?",
                              ActionAttributes::PlainText | ActionAttributes::YesAndNo);

    HarlenClientProxied mirror(m_user.client);
    EXPECT_EQ(mirror.connectNowAction().availability().getValue(), Availability::Hidden);
    EXPECT_FALSE(mirror.state().isKnown());
    settle();
    EXPECT_TRUE(mirror.state().isKnown());
    EXPECT_EQ(mirror.connectNowAction().availability().getValue(), Availability::Enabled);
    EXPECT_TRUE(mirror.enableAction().isRunning().getValue());
    EXPECT_EQ(mirror.enableAction().text(), "Enabled|");
    EXPECT_EQ(mirror.enableAction().iconText(), "icon");
    EXPECT_EQ(mirror.enableAction().toolTip(), "Disable \\ this");
    EXPECT_EQ(mirror.uninstallAction().availability().getValue(), Availability::Disabled);
    EXPECT_EQ(mirror.uninstallAction().availability().getValueText(), "not now");

    EXPECT_EQ(mirror.uninstallAction().confirmationMessage(), uninstall.confirmationMessage());
    EXPECT_TRUE(mirror.uninstallAction().confirmationFlags() & ActionAttributes::YesAndNo);
    // Changed without a word to anybody.
    uninstall.setConfirmation(MomentaryActionState::Idle, "Really?", 0);
    EXPECT_EQ(mirror.uninstallAction().confirmationMessage(), "Really?");

    std::string heard;
    signals::has_slots slots;
    mirror.enableAction().eventFailure.connect(
        &slots, [&](auto*, const DetailedError& error) { heard += error.toString() + "; "; });
    mirror.enableAction().eventProgress.connect(
        &slots, [&](auto*, const std::string& text) { heard += text + "; "; });
    mirror.connectNowAction().eventPassiveResult.connect(
        &slots, [&](auto result) { heard += std::to_string(int(result)); });
    enable.eventProgress.emit(&enable, "half");
    enable.finish_p({false, "message", "details"});
    m_agent.connectNowAction().eventPassiveResult.emit(
        HarlenClient::ConnectNowAction::PassiveResult::Failed);
    settle();
    EXPECT_EQ(heard, "half; message --- details; 2");
    EXPECT_FALSE(mirror.enableAction().isRunning().getValue());
}

TEST_F(ProxiedTest, passesOnWhatIsAskedOfTheAgent) {
    setConsoleUser(host::processUser().name);
    HarlenClientProxied mirror(m_user.client);
    mirror.ready();
    wire::HarlenClient record;
    record.consoleUser.set("Ada");
    const struct {
        std::function<void()> ask;
        const char* note;
    } cases[] = {
        {[&] { mirror.enableAction().start(); }, "enable; "},
        {[&] { mirror.enableAction().stop(); }, "disable; "},
        {[&] { mirror.connectNowAction().start(true); }, "connect and report; "},
        {[&] { mirror.connectNowAction().start(false); }, "connect; "},
        {[&] { mirror.detectProxyAction().start(); }, "detect proxy; "},
        {[&] { mirror.uninstallAction().start(true); }, "uninstall; "},
        {[&] { mirror.uninstallAction().cancel(); }, "uninstallAction.cancel; "},
        {[&] { mirror.requestSendStats(); }, "requestSendStats; "},
        {[&] { mirror.submitConsoleStats(record); }, "stats of Ada; "},
    };
    for (const auto& [ask, note] : cases) {
        ask();
        EXPECT_EQ(m_agent.takeNotes(), note);
    }
    EXPECT_TRUE(mirror.detectProxyAction().isCancelable());

    const auto toggle = [&] {
        for (int i = 0; i < 10; ++i)
            mirror.enableAction().stop();
    };
    EXPECT_THROW(toggle(), dato::rp::Exception) << "nobody else could use the agent";
}

// The service knows itself when its action has to stop.
TEST_F(ProxiedTest, doesNotStopWhatIsNoLongerOffered) {
    m_agent.enableAction().setStopWhenUnavailable(false);
    m_agent.enableAction().markRunning();
    HarlenClientProxied mirror(m_user.client);
    settle();
    m_agent.enableAction().setAvailability(Availability::Hidden, "");
    settle();
    EXPECT_EQ(mirror.enableAction().availability().getValue(), Availability::Hidden);
    EXPECT_EQ(m_agent.takeNotes(), "");
}

TEST_F(ProxiedTest, hearsWhatTheServiceWants) {
    HarlenClientProxied mirror(m_user.client);
    std::string heard;
    signals::has_slots slots;
    mirror.eventConsoleStatsRequested.connect(
        &slots, [&](const auto& selection) { heard += selection.toString(); });
    mirror.eventFarewell.connect(&slots, [&] { heard += " farewell"; });
    HarlenClient::StatsSelection selection;
    selection.set(wire::HarlenClient::i_thumbnail::ordinal);
    selection.set(wire::HarlenClient::i_consoleUser::ordinal);
    m_agent.eventConsoleStatsRequested.emit(selection);
    m_shown->eventFarewell();
    settle();
    EXPECT_EQ(heard, selection.toString() + " farewell");
}

TEST_F(ProxiedTest, believesOnlyWhoSitsAtTheConsole) {
    setConsoleUser("daemon");
    const Call<void(const wire::HarlenClient&)> submit(m_user.client, "submitConsoleStats");
    submit({});
    EXPECT_EQ(m_agent.takeNotes(), "");

    m_machine.set({{"consoleSession", 1},
                   {"sessions",
                    {{{"id", 1}, {"user", "daemon"}, {"greeter", true}},
                     {{"id", 2}, {"user", host::processUser().name}}}}});
    submit({});
    EXPECT_EQ(m_agent.takeNotes(), "stats of ; ") << "the login screen locks his desktop";
}

TEST_F(ProxiedTest, aFailureLeavesNothingBehind) {
    m_shown.reset();
    auto taken = m_server.createBind(names::requestSendStats.toString(), [] {});
    EXPECT_THROW(HarlenClientProxiedServer(m_agent, m_server), dato::rp::DuplicateBind);
    taken.reset();
    m_shown.emplace(m_agent, m_server);

    m_shown.reset();
    dato::rp::Notify<HarlenClientState, std::string> state;
    m_server.publish(names::state.toString(), state);
    EXPECT_THROW(HarlenClientProxied{m_user.client}, dato::rp::NoSuchPublish);
    settle();
    EXPECT_TRUE(state.noSubscribers());
}

}  // namespace
