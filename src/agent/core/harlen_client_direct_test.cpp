#include "agent/core/harlen_client_direct.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/common/testing.h"
#include "config/testing.h"
#include "crypto/hash.h"
#include "host/clock.h"
#include "nls/testing.h"
#include "nls/translator.h"
#include "peers/appliance.h"
#include "platform/folders.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;

namespace {

using PassiveResult = HarlenClient::ConnectNowAction::PassiveResult;

class Agent : public testing::Test {
protected:
    ~Agent() override {
        onQueue([this] { m_agent.reset(); });
    }

    void onQueue(Task run) {
        m_process.eventContext().getCallDelegator().defer(std::move(run));
        m_process.eventContext().settle();
    }
    // Notes what changes from here on.
    void start(std::function<void()> prepare = [] {}) {
        onQueue([&] {
            m_agent.emplace(m_process.eventContext(), m_process.connectionFactory(),
                            m_settings.db());
            m_agent->description().eventValueChanged.connect(
                &m_slots, [this](const std::string& text) { m_process.note(text); });
            m_agent->connectNowAction().eventPassiveResult.connect(
                &m_slots, [this](PassiveResult result) {
                    m_process.note("check-in " + std::to_string(int(result)));
                });
            prepare();
            m_agent->ready();
        });
    }
    void startIdle() {
        m_settings.setConnectionType(HarlenClientConnectionType::Passive);
        m_settings.setOnlineHeartbeat(clocks::wallSeconds());
        start();
        EXPECT_THAT(m_process.next(), EndsWith("available for \nhelp.example"));
    }
    // Passes over what is noted before.
    void waitFor(const std::string& end) {
        std::string note;
        do
            note = m_process.next();
        while (!note.empty() && !note.ends_with(end));
        EXPECT_THAT(note, EndsWith(end));
    }
    // How enabling, connecting, looking for proxies and uninstalling are offered.
    std::vector<int> offers() {
        std::vector<int> offers;
        onQueue([&] {
            const auto add = [&](auto& action) {
                offers.push_back(int(action.availability().getValue()));
            };
            add(m_agent->enableAction());
            add(m_agent->connectNowAction());
            add(m_agent->detectProxyAction());
            add(m_agent->uninstallAction());
        });
        return offers;
    }

    host::TestHost m_machine;
    TestSite m_site{{"WWWHOST", "help.example"}, {"PRODUCT", "tolvane"}};
    peers::Appliance m_appliance{m_machine, m_site};
    harlen::TestAgent m_process{m_machine};  // its store, connections and queue
    harlen::HarlenClientSettings& m_settings = m_process.settings();
    signals::has_slots m_slots;
    std::optional<HarlenClientDirect> m_agent;
};

TEST_F(Agent, showsHowItStandsToTheAppliance) {
    m_settings.setState("connected");
    m_settings.setVorlaScheduleEnabled(true);
    start();
    EXPECT_THAT(m_process.next(), EndsWith("disconnected from \nhelp.example"));
    EXPECT_THAT(m_process.next(), EndsWith("connecting to \nhelp.example"));
    EXPECT_THAT(m_process.next(), EndsWith("connected to \nhelp.example"));
    EXPECT_EQ(m_settings.state(), "connected");
    EXPECT_THAT(offers(), ElementsAre(3, 0, 0, 0));
    EXPECT_TRUE(m_agent->vorlaScheduleEnabled().getValue());
    EXPECT_FALSE(m_agent->vorlaNotificationEnabled().getValue());

    onQueue([this] { m_agent->enableAction().stop(); });
    EXPECT_THAT(m_process.next(), EndsWith("is currently disabled for \nhelp.example."));
    m_appliance.wait("closed");
}

TEST_F(Agent, forgetsTheStateOfAProcessThatWasKilled) {
    m_settings.setState("connected");
    HarlenClientDirect agent(m_process.eventContext(), m_process.connectionFactory(),
                             m_settings.db());
    EXPECT_EQ(m_settings.state(), "disconnected");
}

TEST_F(Agent, saysWhyItCannotCheckIn) {
    startIdle();
    for (const std::string reason : {"one reason", "another"}) {
        onQueue([&] { m_agent->setPassiveAvailable(false, reason); });
        EXPECT_THAT(m_process.next(), EndsWith("unavailable for \nhelp.example\n" + reason));
    }
    onQueue([&] { m_agent->setPassiveAvailable(true); });
    EXPECT_THAT(m_process.next(), EndsWith(" available for \nhelp.example"));
}

TEST_F(Agent, checksInOnRequest) {
    m_appliance.on(
        "thinHarlenAuthenticate",
        {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN",
         "send thinHarlenConfigUpdate configuration=ct=2", "send thinControlPing time=1"});
    startIdle();
    EXPECT_EQ(m_agent->connectNowAction().text(), "Check In");
    onQueue([this] { m_agent->connectNowAction().start(true); });
    m_appliance.wait("thinControlPong");
    host::shiftClocks(0s, 11s);  // it asks for nothing
    EXPECT_EQ(m_process.next(), "check-in 0");
    m_appliance.once("upgrade", {"answer 404"});
    onQueue([this] { m_agent->connectNowAction().start(true); });
    EXPECT_EQ(m_process.next(), "check-in 2");
}

TEST_F(Agent, speaksTheLanguageThatIsLoadedBeforeItIsReady) {
    const nls::testing::PackFolder folder;
    const std::string pack = folder.write(nls::testing::pack({{"Reconnect Now", "Neu verbinden"}}));
    start([&] { currentTranslator().LoadRDF(pack, "de-de", true, false); });
    onQueue([this] { EXPECT_EQ(m_agent->connectNowAction().text(), "Neu verbinden"); });
    currentTranslator().resetIndex();
}

TEST_F(Agent, looksForProxiesOnceAtATime) {
    m_machine.set({{"fail", {{"process.start", 5}}}});  // it would be this test once more
    startIdle();
    EXPECT_THAT(offers(), ElementsAre(3, 3, 3, 0));
    for (int i = 0; i < 2; ++i) {
        onQueue([this] {
            auto& action = m_agent->detectProxyAction();
            action.start();
            EXPECT_EQ(action.availability().getValue(), Availability::Busy);
            action.availability().eventValueChanged.connect(
                &m_slots, [this](Availability now) { m_process.note(std::to_string(int(now))); });
        });
        EXPECT_EQ(m_process.next(), "3");
        m_agent->detectProxyAction().availability().eventValueChanged.disconnect(&m_slots);
    }
}

TEST_F(Agent, startsSessions) {
    setupAppDataDir(m_machine.path() + "data");
    const std::string hash =
        crypto::hash::engine().digest(crypto::hash::Algorithm::SHA256, "run", 3).toHex();
    m_appliance.on(
        "/get_wqc",
        {nlohmann::json({{"answer", 200}, {"body", "0 Successful\nclient.run\n" + hash + "\nrun"}})
             .dump()});
    start([this] {
        m_agent->sessionClient().eventLaunchWQC.connect(
            &m_slots, [this](const std::string& path, const std::string& startInfo) {
                m_process.note(path + " " + startInfo);
            });
    });
    waitFor(" connected to \nhelp.example");
    const std::string startInfo(30, 'i');
    m_appliance.tell(
        {"send thinHarlenStartSession key=KEY quietMode=1 startInformation=" + startInfo});
    EXPECT_EQ(m_process.next(),
              m_machine.path() + "data/tmp/launch-" + hash + "-client.run " + startInfo);
}

TEST_F(Agent, goesOnWhileTheProgramOfASessionIsOnItsWay) {
    setupAppDataDir(m_machine.path() + "data");
    m_appliance.on("/get_wqc", {"stall"});
    start();
    waitFor(" connected to \nhelp.example");
    const auto begin = std::chrono::steady_clock::now();
    m_appliance.tell({"send thinHarlenStartSession key=KEY quietMode=1 startInformation=" +
                      std::string(30, 'i')});
    m_appliance.wait("/get_wqc");
    onQueue([this] { m_agent.reset(); });
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 50s);
}

TEST_F(Agent, isRemovedOnlyWhenTheProgramInsists) {
    start();
    waitFor(" connected to \nhelp.example");
    onQueue([this] { m_agent->uninstallAction().start(false); });
    EXPECT_EQ(m_settings.externalUninstallState(), harlen::Removal::None);

    m_appliance.on("thinHarlenUnharl", {"send thinHarlenUnharl reason=done"});
    onQueue([this] { m_agent->uninstallAction().start(true); });
    host::shiftClocks(3s, 3s);
    waitFor("unharlned.\nhelp.example");
    onQueue([this] { m_agent.reset(); });

    m_settings.setExternalUninstallState(harlen::Removal::ServerInformed);
    start();
    EXPECT_EQ(m_agent->state().getValue(), HarlenClientState::Uninstalled);
    EXPECT_EQ(m_agent->state().getValueText(), "previously uninstalled by user");
}

TEST_F(Agent, asksTheConsoleForStatistics) {
    using Selection = HarlenClient::StatsSelection;
    const std::string config =
        R"(send thinHarlenConfigUpdate 'configuration=sattr=cn\;cu\;ih\;;ct=1')";
    const std::string request = "send thinHarlenRequestStatsUpdate";
    m_settings.db().setValue("headless", "1", "install");
    m_appliance.on("thinHarlenAuthenticate",
                   {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN", config, request});
    Selection consoleUser;
    consoleUser.set(wire::HarlenClient::i_consoleUser::ordinal);
    std::string user = "alice";
    start([&] {
        m_agent->eventConsoleStatsRequested.connect(&m_slots, [&](const Selection& selection) {
            EXPECT_EQ(selection, consoleUser);
            wire::HarlenClient console;
            console.consoleUser.set(user);
            console.computerName.set("not asked for");
            m_agent->submitConsoleStats(console);
            m_agent->submitConsoleStats({});
        });
    });
    const auto next = [this] { return m_appliance.wait("thinHarlenStatsUpdate")["statistics"]; };
    const nlohmann::json all = {
        {"computerName", getComputerName()}, {"consoleUser", "alice"}, {"isHeadless", true}};
    EXPECT_EQ(next(), all);

    for (const std::string& name : {std::string(129, 'x'), std::string("bob")}) {
        onQueue([&] { user = name; });
        m_appliance.tell({request});
        EXPECT_EQ(next()["consoleUser"], name == "bob" ? name : "") << "which is too long";
    }

    // Nobody there, however often somebody asks again
    m_agent->eventConsoleStatsRequested.disconnect(&m_slots);
    ev::Timer repetition(m_process.eventContext(), 10);
    repetition.eventFired.connect(&m_slots, [this] { m_agent->requestSendStats(); });
    repetition.start();
    m_appliance.tell({request, "send thinControlPing time=1"});
    m_appliance.wait("thinControlPong");
    m_process.eventContext().settle();
    host::shiftClocks(10s, 10s);
    EXPECT_EQ(next(), nlohmann::json({{"consoleUser", ""}}));
}

TEST_F(Agent, asksWhoComesToTheConsoleOnceASecond) {
    m_appliance.on("thinHarlenAuthenticate",
                   {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN",
                    "send thinHarlenConfigUpdate 'configuration=sattr=cu;ct=1'",
                    "send thinHarlenRequestStatsUpdate"});
    int asked = 0;
    start([&] {
        m_agent->eventConsoleStatsRequested.connect(&m_slots, [&] {
            if (++asked == 1)
                return m_process.note("nobody there");
            wire::HarlenClient console;
            console.consoleUser.set("alice");
            m_agent->submitConsoleStats(console);
        });
    });
    waitFor("nobody there");
    host::shiftClocks(1s, 1s);
    onQueue([&] {
        for (int i = 0; i < 5; ++i)
            m_agent->requestSendStats();
        EXPECT_EQ(asked, 2);
    });
    EXPECT_EQ(m_appliance.wait("thinHarlenStatsUpdate")["statistics"]["consoleUser"], "alice");
    m_process.eventContext().settle();
    EXPECT_EQ(asked, 3) << "since another may have come after her";
}

}  // namespace
