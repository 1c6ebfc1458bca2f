#include "agent/session/protocol_thread.h"

#include "agent/session/testing.h"
#include "host/clock.h"
#include "platform/environment.h"

namespace {

using SessionThread = harlen::SessionTest;

TEST_F(SessionThread, staysWithTheApplianceThatWorks) {
    const std::string dead = "localhost:1";
    m_site.set("HOSTS", dead + "//" + m_appliance.host());
    const auto attempt = [this](bool isAccepted) {
        m_session.requestConnect();
        EXPECT_EQ(m_agent.next(), "connecting");
        if (isAccepted) {
            EXPECT_EQ(m_agent.next(), "connected");
            m_session.disconnect();
        }
        EXPECT_EQ(m_agent.next(), "disconnected");
    };
    attempt(false);
    EXPECT_EQ(m_session.currentHost(), "");
    attempt(true);
    attempt(true);
    EXPECT_EQ(m_session.currentHost(), m_appliance.host());
    EXPECT_EQ(m_agent.settings().lastConnectedNode(), m_appliance.host());

    m_appliance.once("thinHarlenAuthenticate", {"close"});
    attempt(false);  // on to the dead one
    attempt(false);
    attempt(true);
    m_agent.isThresholdExceeded = true;
    attempt(true);
    attempt(false);
}

TEST_F(SessionThread, takesJobsExceptWhileAnUpgradeIsInstalled) {
    const std::string job = "send thinHarlenDeliverEndpointJob job={}",
                      launched = "launchEndpointJob {}";
    const std::string upgrade =
        "send thinVersioningBeginUpgrade 'protocol=tolvane support desk harlen client upgrade'";
    m_appliance.on("asksForBuild", {"answer 101", "line 25.1;r2;d2;"});
    m_appliance.on("needsUpdate", {});
    m_appliance.on("thinHarlenStatsUpdate", {job});
    logIn();
    EXPECT_EQ(m_agent.next(), launched);

    // So soon after its start the machine has to wait for its upgrade, but not for its jobs.
    setRunningAsService(true);
    m_machine.set({{"uptime", 30}});
    m_appliance.tell({upgrade, job});
    EXPECT_EQ(m_agent.next(), launched);
    m_machine.set({{"uptime", 600}});
    m_appliance.tell({upgrade});
    m_appliance.wait("needsUpdate");
    setRunningAsService(false);

    wire::HarlenClient record;
    harlen::HarlenClientEvents::StatsSelection all;
    all.setAll();
    m_session.uploadStats(record, all);
    host::waitUntil({{std::chrono::minutes(1)}}, [&](auto) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return m_log.contains("ignoring endpoint job launch request");
    });
    EXPECT_EQ(m_agent.next({std::chrono::milliseconds(0)}), "");

    m_appliance.on("thinControlSetEnvironment", {job});  // as soon as it hears of the failure
    m_appliance.tell({"cut"});
    EXPECT_EQ(m_agent.next(), launched);
}

// When the appliance has nothing more to ask, a check-in ends by silence.
TEST_F(SessionThread, staysWithTheApplianceOfACheckIn) {
    const std::string other = "127.0.0.1:" + std::to_string(m_appliance.port());
    m_site.set("HOSTS", m_appliance.host() + "//" + other);
    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key=",
                      "send thinHarlenConfigUpdate 'configuration=ct=2'"});
    logIn();
    host::shiftClocks(std::chrono::seconds(0), std::chrono::seconds(11));
    EXPECT_EQ(m_agent.next(), "disconnected");
    logIn();
    EXPECT_EQ(m_session.currentHost(), m_appliance.host());
}

TEST_F(SessionThread, endsAtAnyMoment) {
    for (int i = 0; i < 20; ++i) {
        harlen::HarlenClientProtocolThread session(m_agent);
        session.start();
        session.requestConnect();
        std::this_thread::sleep_for(std::chrono::milliseconds(3 * i));
    }
}

TEST_F(SessionThread, waitsForAnApplianceToConnectTo) {
    m_site.set("HOSTS", "");
    m_session.requestConnect();
    EXPECT_EQ(m_agent.next({std::chrono::milliseconds(100)}), "");
    m_site.set("HOSTS", m_appliance.host());
    EXPECT_EQ(m_agent.next(), "connecting");
}

TEST_F(SessionThread, leavesAnApplianceThatFallsSilentAfterTheLogin) {
    const std::string other = "127.0.0.1:" + std::to_string(m_appliance.port());
    m_agent.clusterNodes = {m_appliance.host()};
    m_site.set("HOSTS", m_appliance.host() + "//" + other);
    m_appliance.on("thinControlPing", {});  // an answer on its way would be news
    const auto pass = [](std::chrono::seconds time) { host::shiftClocks(time, time); };
    logIn();
    pass(std::chrono::seconds(61));
    EXPECT_EQ(m_agent.next(), "disconnected");
    logIn();
    EXPECT_EQ(m_session.currentHost(), other);

    pass(std::chrono::minutes(10));
    EXPECT_EQ(m_agent.next(), "disconnected");
    logIn();
    EXPECT_EQ(m_session.currentHost(), other);
}

}  // namespace
