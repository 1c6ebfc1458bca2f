#include "agent/session/client_handler.h"

#include <filesystem>
#include <random>

#include "agent/session/testing.h"
#include "host/clock.h"
#include "text/hex.h"
#include "wire/session_start_info.h"

using namespace std::chrono_literals;
using nlohmann::json;

namespace {

using ClientHandler = harlen::SessionTest;

TEST_F(ClientHandler, tellsItsDeploymentUntilTheApplianceHasAcceptedIt) {
    wire::HarlenClientDeployTimeInfo info;
    info.name.set("Lab 7");
    info.maxOfflineSecs.set(300);
    m_agent.settings().setDeployTimeInfo(info);
    m_agent.settings().setAuthKey("KEY-ONE");
    m_appliance.once("thinHarlenAuthenticate", {"send thinHarlenAuthenticateFailure reason=no"});
    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key=KEY-TWO updateToken=TOKEN-ONE",
                      R"(send thinHarlenConfigUpdate 'configuration=ahc=5;ct=2;sattr=cn\;hn\;')",
                      "send thinHarlenRequestStatsUpdate"});

    const json deployment = {{"name", "Lab 7"}, {"maxOfflineSecs", 300}};
    m_session.requestConnect(m_appliance.host());
    EXPECT_EQ(m_appliance.wait("thinHarlenAuthenticate")["deployment"], deployment);
    EXPECT_EQ(m_agent.next(), "connecting");
    EXPECT_EQ(m_agent.next(), "disconnected");

    logIn();
    const json login = m_appliance.wait("thinHarlenAuthenticate");
    EXPECT_EQ(login["deployment"], deployment);
    EXPECT_EQ(login["key"], "KEY-ONE");
    EXPECT_EQ(login["systemId"], nullptr);
    const json expected = {{"computerName", "LAB7"}, {"fqdn", "lab7.example"}};
    EXPECT_EQ(m_appliance.wait("thinHarlenStatsUpdate")["statistics"], expected);
    EXPECT_EQ(m_agent.next(), "disconnected") << "a passive agent has done its work";
    EXPECT_EQ(*m_config.connectionType, HarlenClientConnectionType::Passive);
    EXPECT_EQ(*m_config.activeHarlenClientCount, 5u);

    logIn();
    const json next = m_appliance.wait("thinHarlenAuthenticate");
    EXPECT_EQ(next["deployment"], json::object());
    EXPECT_EQ(next["key"], "KEY-TWO");
    EXPECT_EQ(next["updateToken"], "TOKEN-ONE");

    EXPECT_TRUE(m_log.contains("Server gave us a new key [****]"));
    for (const char* secret : {"KEY-ONE", "KEY-TWO", "TOKEN-ONE"})
        EXPECT_FALSE(m_log.contains(secret)) << secret;
}

TEST_F(ClientHandler, logsInWithWhatItCanRead) {
    AConfigDB& settings = m_agent.settings().db();
    settings.setValue("deployTimeInfo", "damaged", "MassDeploySettings");
    settings.setValue("scoped_system_id", "{");
    logIn();
    const json login = m_appliance.wait("thinHarlenAuthenticate");
    EXPECT_EQ(login["deployment"], json::object());
    EXPECT_EQ(login["systemId"], nullptr);
    EXPECT_EQ(login["version"], "unknown_version");
    EXPECT_EQ(login["privateAddress"], "127.0.0.1");
}

TEST_F(ClientHandler, leavesAnApplianceWhoseAnswerItCantTake) {
    m_appliance.once("thinHarlenAuthenticate", {});
    m_session.requestConnect(m_appliance.host());
    EXPECT_EQ(m_agent.next(), "connecting");
    m_appliance.wait("thinHarlenAuthenticate");

    // Settings that can't be read, as without free descriptors.
    const std::string settings = m_machine.path() + "settings.ini";
    std::filesystem::rename(settings, settings + ".old");
    std::filesystem::create_directory(settings);
    m_appliance.tell({"send thinHarlenAuthenticateSuccess key=KEY"});
    EXPECT_EQ(m_agent.next(), "disconnected");
}

TEST_F(ClientHandler, doesntWaitForEverToBeAccepted) {
    m_appliance.once("thinHarlenAuthenticate", {});
    m_session.requestConnect(m_appliance.host());
    EXPECT_EQ(m_agent.next(), "connecting");
    m_appliance.wait("thinHarlenAuthenticate");
    for (int i = 0; i < 15; ++i) {
        m_appliance.tell({"send thinControlPing time=1"});
        m_appliance.wait("thinControlPong");
        host::shiftClocks(0s, 20s);  // twice that is no silence yet, should it come too early
    }
    EXPECT_EQ(m_agent.next(), "disconnected");
}

TEST_F(ClientHandler, pingsBeforeTheApplianceIsMissed) {
    m_appliance.on("thinControlPing", {});
    logIn();
    m_appliance.wait("thinControlPing");
    const auto configure = [this](const std::string& seconds) {
        m_appliance.tell({"send thinHarlenConfigUpdate configuration=spf=" + seconds,
                          "send thinControlPing time=1"});
    };
    const auto next = [this] {
        return m_appliance.wait({"thinControlPing", "thinControlPong", "closed"})["event"];
    };
    const std::pair<const char*, std::chrono::seconds> cases[] = {
        {"100", 70s}, {"45", 23s}, {"10", 15s}, {"18446744073709551615", 2147453s}};
    for (const auto& [seconds, period] : cases) {
        configure(seconds);
        EXPECT_EQ(next(), "thinControlPong") << seconds;
        EXPECT_EQ(next(), "thinControlPing") << seconds;
        host::shiftClocks(0s, period - 1s);
        configure(seconds);  // again: nothing new
        EXPECT_EQ(next(), "thinControlPong") << seconds;
        host::shiftClocks(0s, 1s);
        EXPECT_EQ(next(), "thinControlPing") << seconds;
    }
    configure("0");
    EXPECT_EQ(next(), "thinControlPong");
    configure("10");
    EXPECT_EQ(next(), "thinControlPong");
    EXPECT_EQ(next(), "thinControlPing");
    host::shiftClocks(0s, 15s);
    EXPECT_EQ(next(), "thinControlPing");
    host::shiftClocks(0s, 15s);
    EXPECT_EQ(next(), "closed");
}

TEST_F(ClientHandler, saysWhenItCanBeUpgraded) {
    const auto status = [this] {
        const char* const name = "ENV_HARLEN_CLIENT_UPGRADE_STATUS";
        json values;
        do
            values = m_appliance.wait("thinControlSetEnvironment")["values"];
        while (!values.contains(name));
        return values[name];
    };
    const auto delay = [this](int64_t end) {
        m_agent.settings().db().setValue("autoupdate_delay_timestamp", std::to_string(end));
    };
    delay(clocks::wallSeconds() + 20'000);
    logIn();
    EXPECT_EQ(status(), "0");
    delay(clocks::wallSeconds() + 30);
    m_session.events().eventUpgradeStatus.emit(harlen::HarlenClientUpgradeStatus::Failed, "");
    EXPECT_EQ(status(), "0");
    host::shiftClocks(31s, 31s);
    EXPECT_EQ(status(), "2");

    m_appliance.on("asksForBuild", {});
    m_appliance.tell(
        {"send thinVersioningBeginUpgrade "
         "'protocol=tolvane support desk harlen client upgrade'"});
    EXPECT_EQ(status(), "1");
}

TEST_F(ClientHandler, leadsSupportSessionsThroughTheAgentsProxy) {
    logIn();
    const ManualProxyInfo proxy{net::ProxyServer::FromString("proxy:3128"), "ada", "secret"};
    m_agent.connectionFactory().migrateDeployTimeProxyCredentials(proxy);
    SupportSessionStartInfo info;
    info.key = "KEY";
    const auto request = [](const std::string& startInfo) {
        return json{{"send", "thinHarlenStartSession"},
                    {"key", "KEY"},
                    {"quietMode", 7},
                    {"startInformation", startInfo}}
            .dump();
    };
    const std::string withoutProxy = info.encode();
    info.proxy = {net::ProxyServer::FromString("other:80"), "", ""};
    const std::string withProxy = info.encode();
    m_appliance.tell({request(withoutProxy), request(withProxy), request("damaged"), request("")});

    info.proxy = proxy;
    EXPECT_EQ(m_agent.next(), "session " + info.encode());
    EXPECT_EQ(m_agent.next(), "session " + withProxy);
    EXPECT_EQ(m_agent.next(), "session damaged");
    EXPECT_EQ(m_agent.next(), "session ");
    EXPECT_FALSE(m_log.contains("secret"));
}

TEST_F(ClientHandler, saysGoodbyeWhenItIsUninstalled) {
    m_agent.settings().setExternalUninstallState(harlen::Removal::Requested);
    logIn();
    EXPECT_EQ(m_appliance.wait("thinHarlenUnharl")["reason"], "");
    EXPECT_EQ(m_agent.settings().externalUninstallState(), harlen::Removal::ServerInformed);

    m_session.requestUnharlToServer();
    EXPECT_EQ(m_appliance.wait("thinHarlenUnharl")["reason"], "");
    host::shiftClocks(0s, 5s);
    EXPECT_EQ(m_agent.next(), "disconnected");
}

TEST_F(ClientHandler, isRemovedByARefusalIfTheInstallationWantsThat) {
    m_agent.settings().setUnharlOnAuthFailure(true);
    m_appliance.once("thinHarlenAuthenticate", {"send thinHarlenAuthenticateFailure reason=no"});
    m_session.requestConnect(m_appliance.host());
    EXPECT_EQ(m_agent.next(), "connecting");
    EXPECT_EQ(m_agent.next(), "unharl");
    EXPECT_EQ(m_agent.next(), "disconnected");
}

TEST_F(ClientHandler, answersWhileItWakesMachines) {
    std::string addresses;
    for (int i = 0; i < 9000; ++i)
        addresses += "00:11:22:33:44:55;";
    const auto begin = std::chrono::steady_clock::now();
    logIn();
    m_appliance.tell({"send thinHarlenBroadcastWakeup 'addresses=" + addresses + "' password=x",
                      "send thinControlPing time=1"});
    m_appliance.wait("thinControlPong");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 50s);
}

TEST_F(ClientHandler, outlivesAnyAppliance) {
    logIn();
    m_appliance.tell(
        {"send thinHarlenAuthenticateSuccess key=",
         R"(send thinHarlenConfigUpdate 'configuration=ct=-7;spf=-1;cn=\\\;\;x;sattr=zz\;;aui=9e9;')",
         "send thinHarlenConfigUpdate configuration=====;;;;",
         "send thinHarlenBroadcastWakeup 'addresses=x;00:11;;00:11:22:33:44:55:66;' password=x",
         "send thinAccountRotate requestId=x credentials=x",
         "send thinEphemeralCertificateGet requestId=x"});
    EXPECT_EQ(m_agent.next(), "connected");
    EXPECT_NE(m_appliance.wait("thinEphemeralCertificateGot")["error"], "");

    // Messages of random bytes, none of which would end the session.
    std::mt19937 random(7);
    const uint32_t types[] = {thinHarlenStartSession, thinHarlenConfigUpdate,
                              thinHarlenBroadcastWakeup, thinHarlenRequestStatsUpdate};
    std::string frames;
    for (int i = 0; i < 1000; ++i) {
        ThinProtocolMessage message{.type = types[random() % std::size(types)]};
        for (size_t size = random() % 20; size > 0; --size)
            message.payload += char(random() % (random() % 2 ? 8 : 256));
        frames += message.packHeader() + message.payload;
    }
    m_appliance.tell({"raw " + toHex(frames), "send thinControlPing time=1"});
    m_appliance.wait("thinControlPong");
}

}  // namespace
