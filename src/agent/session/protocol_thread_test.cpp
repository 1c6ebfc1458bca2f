#include "agent/session/protocol_thread.h"

#include <future>

#include "agent/session/testing.h"
#include "agent/update/testing.h"
#include "host/clock.h"
#include "host/test_network.h"
#include "peers/server.h"
#include "platform/environment.h"

namespace {

using SessionThread = harlen::SessionTest;

const std::string job = "send thinHarlenDeliverEndpointJob job={}",
                  launched = "launchEndpointJob {}";
const std::string upgrade =
    "send thinVersioningBeginUpgrade 'protocol=tolvane support desk harlen client upgrade'";

TEST_F(SessionThread, takesJobsExceptWhileAnUpgradeIsInstalled) {
    m_appliance.on("asksForBuild", {"answer 101", "line 25.1;r2;d2;"});
    m_appliance.on("needsUpdate", {});
    m_appliance.on("thinHarlenStatsUpdate", {job});
    logIn();
    EXPECT_EQ(m_agent.next(), launched);

    // On the session's connection, while another may be there for the upgrade.
    const auto tell = [this](const std::string& order) {
        m_appliance.on("thinHarlenStatsUpdate", {order});
        harlen::HarlenClientEvents::StatsSelection all;
        all.setAll();
        m_session.uploadStats({}, all);
    };
    // So soon after its start the machine has to wait for its upgrade, but not for its jobs.
    setRunningAsService(true);
    m_machine.set({{"uptime", 30}});
    tell(upgrade);
    m_appliance.wait("asksForBuild");
    tell(job);
    EXPECT_EQ(m_agent.next(), launched);
    m_machine.set({{"uptime", 600}});
    tell(upgrade + " reset=1");
    m_appliance.wait("needsUpdate");
    setRunningAsService(false);

    tell(job);
    host::waitUntil({{std::chrono::minutes(1)}}, [&](auto) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return m_log.contains("ignoring endpoint job launch request");
    });
    EXPECT_EQ(m_agent.next({std::chrono::milliseconds(0)}), "");

    m_appliance.on("thinControlSetEnvironment", {job});  // as soon as it hears of the failure
    m_appliance.tell({"cut"});
    EXPECT_EQ(m_agent.next(), launched);
}

TEST_F(SessionThread, endsAtAnyMoment) {
    for (int i = 0; i < 20; ++i) {
        harlen::HarlenClientProtocolThread session(m_agent);
        session.start();
        session.requestConnect(m_appliance.host());
        std::this_thread::sleep_for(std::chrono::milliseconds(3 * i));
    }
}

TEST_F(SessionThread, doesntComeBackAfterItsEnd) {
    logIn();
    m_session.end();
    EXPECT_EQ(m_agent.next(), "disconnected");
    m_session.start();
    m_session.requestConnect(m_appliance.host());
    EXPECT_EQ(m_agent.next({std::chrono::milliseconds(200)}), "");
}

class SessionEnd : public SessionThread {
protected:
    // How an attempt ends, or the connection that comes of it.
    harlen::ConnectionEnd attempt(const std::string& host,
                                  std::function<void()> whenConnected = {}) {
        m_session.requestConnect(host);
        EXPECT_EQ(m_agent.next(), "connecting");
        std::string next = m_agent.next();
        if (next == "connected") {
            whenConnected();
            next = m_agent.next();
        }
        EXPECT_EQ(next, "disconnected");
        return m_end;
    }
    std::function<void()> silence(std::chrono::seconds time) {
        return [this, time] {
            m_appliance.tell({"send thinControlPing time=1"});
            m_appliance.wait("thinControlPong");  // nothing is on its way any more
            host::shiftClocks(std::chrono::seconds(0), time);
        };
    }
    const std::function<void()> m_cut = [this] { m_appliance.tell({"cut"}); };
};

TEST_F(SessionEnd, tellsWhyThereIsNoConnection) {
    const struct {
        const char* answer;
        const char* trouble;
        bool wasUseless;
    } cases[] = {
        {"send thinHarlenAuthenticateFailure reason=no",
         "the appliance refuses the agent's key: no", false},
        {"close", "the connection ends before the appliance has answered the log-in", true},
    };
    for (const auto& [answer, trouble, wasUseless] : cases) {
        m_appliance.once("thinHarlenAuthenticate", {answer});
        const harlen::ConnectionEnd end = attempt(m_appliance.host());
        EXPECT_EQ(end.trouble, m_appliance.host() + ": " + trouble);
        EXPECT_EQ(end.wasUseless, wasUseless);
    }
}

TEST_F(SessionEnd, tellsWhetherTheApplianceWasOfUse) {
    const std::string host = m_appliance.host();
    EXPECT_FALSE(attempt(host, m_cut).isDone);
    EXPECT_FALSE(attempt(host, m_cut).wasUseless) << "the way is direct";
    EXPECT_TRUE(attempt(host, [this] { m_session.disconnect(); }).isDone);

    m_appliance.on("thinControlPing", {});  // an answer on its way would be news
    const auto fallSilent = [&] { return attempt(host, silence(std::chrono::seconds(61))); };
    EXPECT_FALSE(fallSilent().wasUseless) << "the line may have been out";
    host::shiftClocks(std::chrono::seconds(0), std::chrono::minutes(10));
    EXPECT_FALSE(fallSilent().wasUseless) << "so it may again";
    EXPECT_TRUE(fallSilent().wasUseless);

    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key=",
                      "send thinHarlenConfigUpdate 'configuration=ct=2'"});
    const harlen::ConnectionEnd checkIn = attempt(host, silence(std::chrono::seconds(11)));
    EXPECT_TRUE(checkIn.isDone) << "the appliance has nothing more to ask";
    EXPECT_FALSE(checkIn.wasUseless);
}

// Where the way to the appliance begins at an address that the machine can lose.
struct Network {
    const std::string address = "10.0.0.5/24 dev eth0";
    const std::string route = "local 127.0.0.1 dev lo table local";

    Network() {
        if (network)
            add();
    }
    void add() const {
        network.ip("address add " + address);
        network.ip("route replace " + route + " src 10.0.0.5");
    }
    void remove() const {
        network.ip("route del " + route);
        network.ip("address del " + address);
    }

    host::TestNetwork network;
};
class MovingMachine : protected Network, public SessionThread {
protected:
    void SetUp() override {
        if (!network)
            GTEST_SKIP() << network.reason;
        m_appliance.on("asksForBuild", {"answer 101", "line 25.1;r2;d2;"});
        logIn();
    }
    static void passTime(int seconds = 5) {
        host::shiftClocks(std::chrono::seconds(0), std::chrono::seconds(seconds));
    }
    void leave() {
        remove();
        std::string next;
        for (int i = 0; i < 5 && next.empty(); ++i) {
            passTime();
            next = m_agent.next({std::chrono::seconds(1)});
        }
        EXPECT_EQ(next, "disconnected");
        EXPECT_FALSE(m_end.wasUseless);
    }
    void expectJobIgnored() {
        m_appliance.tell({job, "send thinControlPing time=1"});
        m_appliance.wait("thinControlPong");
        EXPECT_EQ(m_agent.next({std::chrono::milliseconds(500)}), "");
    }

    const TestInstallers m_installers{m_machine, m_site};
};

TEST_F(MovingMachine, comesBackBeforeAPingFails) {
    remove();
    passTime();
    host::waitUntil({{std::chrono::minutes(1)}}, [&](auto) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return m_log.contains("Firing timer [address]");
    });
    add();  // a cable that is put back
    m_appliance.tell({"send thinControlPing time=1"});
    m_appliance.wait("thinControlPong");

    leave();
    logIn();
}

TEST_F(MovingMachine, blamesNobodyWhenItWakesElsewhere) {
    m_appliance.on("thinControlPing", {});
    m_appliance.tell({"send thinControlPing time=1"});
    m_appliance.wait("thinControlPong");
    remove();
    passTime(61);
    EXPECT_EQ(m_agent.next(), "disconnected");
    EXPECT_TRUE(m_end.hasMoved);
    EXPECT_FALSE(m_end.wasUseless);
}

TEST_F(MovingMachine, beginsAnUpgradeAnewWhoseInstallerCantArrive) {
    m_appliance.on("needsUpdate", {"install " + m_installers.make("setup.run") + " length=50000"});
    m_appliance.tell({upgrade});
    m_appliance.wait("needsUpdate");
    leave();
    add();  // a cable that was out for long: the rest may still come
    logIn();
    expectJobIgnored();

    leave();
    logIn();
    m_appliance.tell({job, upgrade});
    EXPECT_EQ(m_agent.next(), launched);
    m_appliance.wait("needsUpdate");
}

TEST_F(MovingMachine, goesOnWithAnInstallerThatHasArrived) {
    const std::string end = m_machine.path() + "end";
    const std::string installer =
        m_installers.make("setup.run", "until [ -e " + end + " ]; do sleep 0.01; done");
    m_appliance.on("needsUpdate", {"install " + installer + " behavior=2", "close"});
    m_appliance.tell({upgrade});
    EXPECT_NE(m_installers.told(), "");
    EXPECT_EQ(m_agent.next(), "aboutToUpgrade 25.1;r2;d2;");
    leave();
    logIn();
    expectJobIgnored();
    std::ofstream(end).close();
    host::waitUntil({{std::chrono::minutes(1)}}, [&](auto) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return m_log.contains("the update installer ended with 0");
    });
    EXPECT_EQ(m_agent.settings().db().getInt("autoupdate_attempt_count"), 1);
}

TEST_F(SessionEnd, comesTooEarlyWhileAReportIsOwed) {
    m_appliance.on("thinControlPing", {});
    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key=",
                      R"(send thinHarlenConfigUpdate 'configuration=ct=2;sattr=cn\;')"});
    std::promise<void> hasSlept;
    const harlen::ConnectionEnd checkIn = attempt(m_appliance.host(), [&] {
        m_agent.eventContext().enqueue([&] { hasSlept.get_future().wait(); });
        m_appliance.tell({"send thinHarlenRequestStatsUpdate"});
        silence(std::chrono::seconds(11))();
        m_appliance.wait("closed");
        hasSlept.set_value();
    });
    EXPECT_FALSE(checkIn.isDone);
}

class ProxiedSessionEnd : public SessionEnd {
protected:
    ProxiedSessionEnd() {
        m_agent.connectionFactory().migrateDeployTimeProxyCredentials(
            {net::ProxyServer::FromString("http://127.0.0.1:" + std::to_string(m_proxy.port())), "",
             ""});
    }

    peers::Server m_proxy{[this](CTCPSocket& client) {
        peers::readHead(client);
        peers::send(client, "HTTP/1.1 200 OK\r\n\r\n");
        peers::relay(client, m_appliance.port());
    }};
};

TEST_F(ProxiedSessionEnd, blamesTheProxyThatCutsConnectionsAgainAndAgain) {
    const std::string host = m_appliance.host();
    EXPECT_FALSE(attempt(host, m_cut).wasUseless);
    const harlen::ConnectionEnd second = attempt(host, m_cut);
    EXPECT_TRUE(second.wasUseless);
    EXPECT_TRUE(second.isAnotherWayNext);
    EXPECT_FALSE(attempt(host, m_cut).wasUseless) << "it is the direct way now";
}

TEST_F(ProxiedSessionEnd, blamesTheProxyForTheFirstSilence) {
    m_appliance.on("thinControlPing", {});
    const harlen::ConnectionEnd end =
        attempt(m_appliance.host(), silence(std::chrono::seconds(61)));
    EXPECT_TRUE(end.isAnotherWayNext);
    EXPECT_FALSE(end.wasUseless) << "the appliance may be good";
}

}  // namespace
