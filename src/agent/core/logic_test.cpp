#include "agent/core/logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/archive/archivers.h"
#include "agent/common/testing.h"
#include "agent/core/cluster.h"
#include "config/testing.h"
#include "host/clock.h"
#include "host/test_certificates.h"
#include "host/test_network.h"
#include "log/config.h"
#include "peers/appliance.h"
#include "peers/dns.h"

using namespace std::chrono_literals;
using testing::UnorderedElementsAre;

namespace {

using clocks::aDay;

class Logic : public testing::Test {
protected:
    ~Logic() override {
        onQueue([this] { m_logic.reset(); });
    }

    // By which the appliance is known as well.
    std::string otherName() const {
        return "127.0.0.1" + m_appliance.host().substr(m_appliance.host().find(':'));
    }

    void onQueue(Task run) {
        m_process.eventContext().getCallDelegator().defer(std::move(run));
        m_process.eventContext().settle();
    }
    void start() {
        onQueue([this] {
            m_logic.emplace(m_process, m_process.settings());
            m_logic->stats().eventConsoleStatsRequested.connect(&m_console, [] {});
        });
        housekeeping();
    }
    void housekeeping() {
        onQueue([this] { m_logic->housekeeping(m_settings); });
    }
    std::string nextNow() {
        m_process.eventContext().settle();
        return m_process.next({0ms});
    }

    // The appliance lets agents check in from now on.
    void makePassive() {
        m_settings.setConnectionType(HarlenClientConnectionType::Passive);
        m_appliance.on("thinHarlenAuthenticate",
                       {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN",
                        "send thinHarlenConfigUpdate 'configuration=ct=2;pui=3600;sattr=cn\\;;"
                        "thc=1;mrd=1;acs=1;rpi=1440;pdi=1440'",
                        "send thinHarlenRequestStatsUpdate"});
    }
    void expectCheckIn() {
        expectConnection();
        onQueue([this] { m_logic->stats().submit({}); });
        EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    }

    void expectConnection() {
        EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
        EXPECT_EQ(m_process.next(), "onConnectionStateChanged connected");
        EXPECT_EQ(m_process.next(), "onConfigApplied");
    }

    host::TestHost m_machine;
    TestSite m_site{{"PRODUCT", "tolvane"}};
    peers::Appliance m_appliance{m_machine, m_site};
    harlen::TestAgent m_process{m_machine};
    harlen::HarlenClientSettings& m_settings = m_process.settings();
    std::optional<harlen::HarlenClientLogic> m_logic;
    signals::has_slots m_console;
};

TEST_F(Logic, staysConnectedWhileItIsActive) {
    start();
    expectConnection();
    EXPECT_EQ(m_settings.scopedSystemId(), m_appliance.wait("thinHarlenAuthenticate")["systemId"]);
    EXPECT_GE(m_settings.onlineHeartbeat(), clocks::wallSeconds() - 60);

    m_appliance.tell({"close"});
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    host::shiftClocks(10s, 10s);
    housekeeping();
    expectConnection();
}

TEST_F(Logic, saysWhyItIsntConnected) {
    m_appliance.once("thinHarlenAuthenticate", {"send thinHarlenAuthenticateFailure reason=no"});
    m_settings.db().setValue("client_count", "360000", "ActiveReconnect");  // tries each 20 minutes
    start();
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    EXPECT_EQ(nextNow(), "");
    const std::string trouble = m_appliance.host() + ": the appliance refuses the agent's key: no";
    EXPECT_EQ(m_settings.trouble(), trouble);
    m_settings.setReconnectNow(true);
    housekeeping();
    expectConnection();
    EXPECT_EQ(m_settings.trouble(), "");
}

TEST_F(Logic, isGoneWhenItHasTriedLongEnoughToComeBack) {
    const auto pass = [this](std::chrono::seconds time) {
        std::string asked;
        for (; time > 0s && asked.empty(); time -= 1min) {
            host::shiftClocks(1min, 1min);
            housekeeping();
            for (std::string next; !(next = nextNow()).empty();) {
                if (next == "onConnectionStateChanged connecting")
                    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
                else
                    asked = next;
            }
        }
        return asked;
    };
    m_appliance.on("upgrade", {"answer 404"});
    m_settings.setOnlineHeartbeat(clocks::wallSeconds() - 25 * 3600);
    m_settings.setMaxOfflineDays(1);
    m_settings.setSecondsInVain(22 * 3600);                                 // at earlier starts
    m_settings.db().setValue("client_count", "360000", "ActiveReconnect");  // tries each 20 minutes
    m_settings.db().setValue("respawn_interval", "100000", "ActiveReconnect");
    start();
    EXPECT_EQ(pass(110min), "");
    host::shiftClocks(5h, 5h);  // asleep
    EXPECT_EQ(pass(5min), "");

    {
        const host::FileSizeLimit fullDisk(0);
        EXPECT_EQ(pass(50min), "");
    }
    EXPECT_EQ(pass(30min), "unharl ");
}

TEST_F(Logic, staysWhenOnlyTheDateKeepsItFromItsAppliance) {
    const host::TestCertificates certificates(m_machine);
    certificates.run({"openssl", "x509", "-in", certificates.pem("appliance/authority"), "-signkey",
                      certificates.key("appliance/authority"), "-days", "0", "-out",
                      certificates.pem("expired")});
    const auto attempt = [&] {
        m_settings.setOnlineHeartbeat(1);
        m_settings.setSecondsInVain(aDay);
        start();
        EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
        EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
        return nextNow();
    };
    m_site.trust({certificates.der("expired")});
    EXPECT_EQ(attempt(), "");
    EXPECT_EQ(m_settings.secondsInVain(), 0);

    const std::string trouble = m_settings.trouble();
    host::shiftClocks(1s, 1s);
    m_settings.setReconnectNow(true);
    housekeeping();
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    EXPECT_EQ(nextNow(), "");
    EXPECT_EQ(m_settings.trouble(), trouble) << "the log would have it again each time";

    onQueue([this] { m_logic.reset(); });
    m_site.trust({});
    EXPECT_EQ(attempt(), "unharl ");
}

TEST_F(Logic, checksInWhenItIsDue) {
    makePassive();
    start();
    expectCheckIn();
    EXPECT_EQ(m_settings.passiveUpdateInterval(), 3600);

    host::shiftClocks(31s, 31s);
    housekeeping();
    expectCheckIn();  // as the user is a new one for it
    host::shiftClocks(301s, 301s);
    housekeeping();
    EXPECT_EQ(nextNow(), "");

    m_settings.setNetworkFingerprint("another network");
    host::shiftClocks(301s, 301s);
    housekeeping();
    expectCheckIn();

    host::shiftClocks(3601s, 3601s);
    housekeeping();
    expectCheckIn();

    m_settings.setPassiveUpdateInterval(0);
    host::shiftClocks(1000s, 1000s);  // when the policy lets it
    housekeeping();
    expectCheckIn();

    m_settings.setReconnectNow(true);
    housekeeping();
    expectCheckIn();
    EXPECT_FALSE(m_settings.reconnectNow());
}

TEST_F(Logic, looksForProxiesAndStartsAfreshAfterAWhile) {
    m_appliance.on("upgrade", {"answer 404"});
    start();
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    housekeeping();
    host::shiftClocks(24h, 24h);
    housekeeping();
    m_appliance.wait("/np");
    std::string next;
    while ((next = m_process.next({10ms})).empty())
        housekeeping();
    EXPECT_EQ(next, "respawn");
}

TEST_F(Logic, tellsHowACheckInWent) {
    makePassive();
    m_settings.setOnlineHeartbeat(clocks::wallSeconds());
    start();
    EXPECT_EQ(nextNow(), "");
    onQueue([this] { m_logic->checkIn(); });
    expectCheckIn();
    EXPECT_EQ(m_process.next(), "onCheckInFinished 1");

    m_appliance.once("upgrade", {"answer 404"});
    onQueue([this] { m_logic->checkIn(); });
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    EXPECT_EQ(m_process.next(), "onCheckInFinished 2");

    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN",
                      "send thinHarlenConfigUpdate configuration=ct=1"});
    onQueue([this] { m_logic->checkIn(); });
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connected");
    EXPECT_EQ(m_process.next(), "onCheckInFinished 3");
    EXPECT_EQ(m_process.next(), "onConfigApplied");

    onQueue([this] { m_logic->checkIn(); });
    m_appliance.tell({"close"});
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    EXPECT_FALSE(nextNow().starts_with("onCheckIn")) << "an active agent doesn't";
}

TEST_F(Logic, saysWhyItLeavesWhenItIsDisabled) {
    start();
    expectConnection();
    m_appliance.wait("thinHarlenAuthenticate");
    m_settings.setRestrictVorlaUninstall(true);
    onQueue([this] { m_logic->setDisabled(); });
    EXPECT_TRUE(m_logic->isEnabled());

    m_settings.setRestrictVorlaUninstall(false);
    onQueue([this] { m_logic->setDisabled(); });
    const auto statistics = m_appliance.wait("thinHarlenStatsUpdate")["statistics"];
    EXPECT_EQ(statistics["unavailableReason"], "disabled");
    EXPECT_EQ(statistics.value("consoleUser", ""), "") << "only his own process knows him";
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");

    host::shiftClocks(1h, 1h);
    housekeeping();
    EXPECT_EQ(nextNow(), "");
    onQueue([this] { m_logic->setEnabled(); });
    expectConnection();
}

TEST_F(Logic, tellsTheApplianceBeforeItIsRemoved) {
    start();
    expectConnection();
    onQueue([this] { m_logic->externalRequestUnharl(); });
    m_appliance.on("thinHarlenUnharl", {"send thinHarlenUnharl reason=done"});
    housekeeping();
    m_appliance.wait("thinHarlenUnharl");
    EXPECT_EQ(m_settings.externalUninstallState(), harlen::Removal::ServerInformed);
    EXPECT_THAT(std::vector({m_process.next(), m_process.next()}),
                UnorderedElementsAre("unharl ", "onConnectionStateChanged disconnected"));
    host::shiftClocks(1h, 1h);
    housekeeping();
    EXPECT_EQ(nextNow(), "");
}

TEST_F(Logic, connectsToTellTheApplianceThatItIsRemoved) {
    m_settings.setExternalUninstallState(harlen::Removal::Requested);
    start();
    m_appliance.wait("thinHarlenUnharl");
    expectConnection();
    housekeeping();
    EXPECT_EQ(nextNow(), "") << "it waits for the appliance's answer";
}

TEST_F(Logic, isRemovedWithoutAWordWhenTheApplianceIsSilent) {
    m_appliance.on("upgrade", {"stall"});
    m_settings.setExternalUninstallState(harlen::Removal::Requested);
    start();
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
    EXPECT_EQ(nextNow(), "");
    housekeeping();
    EXPECT_EQ(m_process.next(), "unharl ");
    EXPECT_EQ(m_settings.externalUninstallState(), harlen::Removal::ServerInformed);
}

TEST_F(Logic, goesToAnotherNodeWhenThisOneIsFull) {
    m_site.set("HOSTS", m_appliance.host() + "//" + otherName());
    for (const std::string type : {"1", "2"}) {
        m_appliance.once(
            "thinHarlenAuthenticate",
            {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN",
             "send thinHarlenConfigUpdate 'configuration=ics=1;sct=0;scc=120;thc=1;ahc=1;mrd=1;"
             "acs=1000;rpi=1440;pdi=1440;ct=" +
                 type + "'"});
        start();
        expectConnection();
        EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
        expectConnection();
        EXPECT_EQ(m_settings.lastConnectedNode(), otherName());
        onQueue([this] { m_logic.reset(); });
    }
}

// A cluster whose node DNS is to choose, which comes later than the agent.
class LateDns {
public:
    LateDns(host::TestHost& machine, uint16_t port) : m_port(port) {
        machine.set({{"dnsServer", m_server.address()}});
        config.isClusteringSupported.set(true);
        config.clusterNodes.set({{1, false, "127.0.0.1", 1, false, 0}});
        config.clusterNodesChooseMethod.set("srv_record");
        config.clusterNodesOptions.set({{"hostname", m_service}});
    }
    // As the appliance sends it.
    std::string configUpdate() const {
        dato::mo::AttributeSet<wire::HarlenClientConfig> all;
        markSetAttributes(config, all);
        return "send thinHarlenConfigUpdate 'configuration=" +
               harlen::HarlenClientConfigStableArchiver().save(config, all) + "'";
    }

    wire::HarlenClientConfig config;
    std::atomic<bool> isThere = false;

private:
    const std::string m_service = "_harlen._tcp.example";
    const uint16_t m_port;
    const peers::DnsServer m_server{[this](const std::string& question, const auto& reply) {
        std::vector<peers::DnsRecord> records;
        if (isThere)
            records.push_back({m_service, 33, peers::srvData(1, 0, m_port, "127.0.0.1")});
        reply(peers::dnsAnswer(question, records));
    }};
};

TEST_F(Logic, asksDnsForItsNodeUntilItNamesOne) {
    LateDns dns(m_machine, m_appliance.port());
    m_appliance.on(
        "thinHarlenAuthenticate",
        {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN", dns.configUpdate()});
    start();
    expectConnection();
    m_appliance.tell({dns.configUpdate()});
    EXPECT_EQ(m_process.next(), "onConfigApplied");
    EXPECT_EQ(nextNow(), "");

    dns.isThere = true;
    m_appliance.tell({dns.configUpdate()});
    EXPECT_EQ(m_process.next(), "onConfigApplied");
    host::shiftClocks(1h, 1h);  // not all agents at once
    housekeeping();
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    expectConnection();
    EXPECT_EQ(m_settings.lastConnectedNode(), otherName());
}

// In a network of its own, since all of it begins after that.
struct Elsewhere {
    host::TestNetwork network;
};
class Laptop : protected Elsewhere, public Logic {};

TEST_F(Laptop, comesBackAtOnceOnlyForANetworkThatItHasntBeenConnectedIn) {
    if (!network)
        GTEST_SKIP() << network.reason;
    m_appliance.on("thinHarlenAuthenticate",
                   {"send thinHarlenAuthenticateSuccess key= updateToken=TOKEN",
                    "send thinHarlenConfigUpdate "
                    "'configuration=ahc=9000000;thc=1;mrd=1;acs=1;rpi=1440;pdi=1440'"});
    start();
    expectConnection();
    network.ip("address add 10.0.0.5/20 dev eth0");
    m_appliance.tell({"close"});
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    housekeeping();
    EXPECT_EQ(nextNow(), "") << "it comes soon, like all others";
    network.ip("address add 10.0.0.6/20 dev eth0");
    housekeeping();
    expectConnection();
}

TEST_F(Laptop, asksDnsForItsNodeWhenANetworkComes) {
    if (!network)
        GTEST_SKIP() << network.reason;
    LateDns dns(m_machine, m_appliance.port());
    harlen::storeCluster(m_settings, dns.config);
    m_appliance.once("upgrade", {"answer 404"});
    start();
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged connecting");
    EXPECT_EQ(m_process.next(), "onConnectionStateChanged disconnected");
    dns.isThere = true;
    network.ip("address add 10.0.0.5/20 dev eth0");
    housekeeping();
    expectConnection();
    EXPECT_EQ(m_settings.lastConnectedNode(), otherName());
}

// A process that fails at everything.
class Failing : public harlen::TestAgent {
public:
    using TestAgent::TestAgent;

    void unharl(const std::string&) override {
        note("removed");
        throw ev::ExitException(0, "removed");
    }
    void onConnectionStateChanged(HarlenClientState) override { fail("state"); }
    void onConfigApplied() override { fail("config"); }
    void spawnSession(const wire::SpawnHarlenClientSupportSessionDetails&) override {
        fail("session");
    }

private:
    void fail(const std::string& what) {
        note(what);
        throw std::runtime_error(what);
    }
};

TEST_F(Logic, endsTheServiceOnlyToBeRemoved) {
    const tavlo::Capture log(tavlo::Category::UTIL, tavlo::Level::NOTICE);
    {
        Failing process(m_machine);
        process.settings().db().setValue("cluster_nodes", "damaged");
        harlen::HarlenClientLogic logic(process, process.settings());
        harlen::HarlenClientEvents& events = logic.session().events();
        events.eventConnectionState.emit(HarlenClientState::Connected);
        events.eventConfigChanged.emit({});
        events.eventSpawnSession.emit({});
        for (const char* what : {"state", "config", "session"})
            EXPECT_EQ(process.next(), what);
        process.eventContext().settle();
        EXPECT_FALSE(log.contains("xception"));

        events.eventUnharl.emit("");
        EXPECT_EQ(process.next(), "removed");
    }
    EXPECT_TRUE(log.contains("ExitException -- (0) removed"));
}

}  // namespace
