#include "net/proxy_config_db.h"

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"
#include "net/connect_job.h"
#include "net/handed_settings.h"
#include "net/present_network.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"
#include "text/utf.h"

using namespace std::chrono_literals;
using net::HostPortPair;
using net::ProxyServer;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

std::shared_ptr<ICredential> credential(const std::string& user, std::string password) {
    return std::make_shared<UsernamePasswordCredential>(
        toWide(user), secureUtf8ToWide(password.data(), password.size()));
}

std::string describe(const ProxyServer& proxy, const std::shared_ptr<ICredential>& credential) {
    std::string text = proxy.ToPacString();
    if (const auto user = toUsernamePasswordCredential(credential))
        text +=
            " " + toUtf8(user->getUsername()) + "/" + secureWideToUtf8(user->getPassword()).data();
    return text;
}

class ProxyStore : public testing::Test {
protected:
    ProxyConfigDB open(char level = 's') { return {m_store, level}; }
    std::vector<std::string> entries(ProxyConfigDB::EntryKind kind) {
        std::vector<std::string> texts;
        for (const ProxyConfigEntry& entry : open().Get(m_host, kind))
            texts.push_back(describe(entry.proxy, entry.credential));
        return texts;
    }
    std::vector<std::string> routes(const std::vector<HostPortPair>& destinations) {
        std::vector<std::string> texts;
        for (const ProxyCandidate& route : open().buildCandidates(destinations))
            texts.push_back(route.destination.host() + ": " + route.proxy.ToPacString());
        return texts;
    }
    void add(ProxyConfigDB::EntryKind kind, const std::string& proxy,
             std::shared_ptr<ICredential> user = nullptr) {
        open().Add(m_host, kind, {ProxyServer::FromPacString(proxy), std::move(user)});
    }

    host::TestHost m_machine;
    const std::string m_path = m_machine.path() + "proxy.ini";
    CINIFileConfigDB m_store{m_path};
    const HostPortPair m_host{"a", 443};
};

TEST_F(ProxyStore, keepsPasswordsOfEveryProtection) {
    for (const char level : {'n', 's'}) {
        open(level).Add(m_host, ProxyConfigDB::HostManual,
                        {ProxyServer::FromString("p:1"), credential("CORP\\ada", "p\u00E4ss;")});
        const auto stored = m_store.getStored("ProxyPass", "a:443\\Manual")->text;
        EXPECT_EQ(stored.starts_with("~!sv1~"), level == 's') << stored;
        EXPECT_THAT(entries(ProxyConfigDB::HostManual),
                    ElementsAre("PROXY p:1 CORP\\ada/p\u00E4ss;"));
    }
    add(ProxyConfigDB::HostManual, "PROXY p:2", credential("ada", ""));
    EXPECT_THAT(entries(ProxyConfigDB::HostManual), ElementsAre("PROXY p:2"));
    EXPECT_THAT(m_store.listKeys("a:443\\Manual"), ElementsAre("Proxy"));
}

TEST_F(ProxyStore, listsWhatWasDetected) {
    const auto detected = ProxyConfigDB::Detected;
    for (const char* proxy : {"PROXY host:1", "DIRECT", "SOCKS host:1", "PROXY Host:1"})
        add(detected, proxy);
    EXPECT_THAT(entries(detected), ElementsAre("DIRECT", "SOCKS host:1", "PROXY Host:1"));

    // What can't be read keeps its place.
    m_store.setValue("Proxy", "nonsense", "a:443\\Detected\\2");
    add(detected, "PROXY new:1");
    m_store.setValue("Proxy", "PROXY last:1", "a:443\\Detected\\2147483647");
    add(detected, "PROXY newer:1");
    EXPECT_THAT(entries(detected), ElementsAre("DIRECT", "PROXY Host:1", "PROXY new:1",
                                               "PROXY last:1", "PROXY newer:1"));
}

TEST_F(ProxyStore, removesEntries) {
    for (const char* proxy : {"PROXY a:1", "PROXY b:1", "PROXY c:1"})
        add(ProxyConfigDB::Detected, proxy);
    add(ProxyConfigDB::LastGood, "PROXY a:1");
    for (const auto kind : {ProxyConfigDB::Detected, ProxyConfigDB::LastGood})
        open().Remove(m_host, kind, ProxyServer::FromString("B:1"));
    EXPECT_THAT(entries(ProxyConfigDB::Detected), ElementsAre("PROXY a:1", "PROXY c:1"));
    EXPECT_THAT(m_store.listSections("a:443\\Detected"), ElementsAre("1", "2"));
    EXPECT_THAT(entries(ProxyConfigDB::LastGood), ElementsAre("PROXY a:1"));
    open().Remove(m_host, ProxyConfigDB::LastGood, ProxyServer::FromString("a:1"));
    open().Remove(m_host, ProxyConfigDB::Detected);
    EXPECT_THAT(m_store.listSections("a:443"), IsEmpty());
}

TEST_F(ProxyStore, keepsTheLastFewWithTheirPasswords) {
    const auto detect = [&](const std::string& proxy, int result) {
        open().recordResult({ProxyServer::FromString(proxy), m_host, nullptr}, result);
    };
    open().known()->setCredential(ProxyServer::FromString("ours:1"), credential("ada", "x"));
    detect("ours:1", net::Connected);
    detect("ours:1", net::AuthRequired);
    for (int i = 1; i <= 12; ++i)
        detect("foreign:" + std::to_string(i), net::AuthRequired);
    EXPECT_THAT(entries(ProxyConfigDB::Detected),
                ElementsAre("PROXY ours:1 ada/x", "PROXY foreign:9", "PROXY foreign:10",
                            "PROXY foreign:11", "PROXY foreign:12"));
}

TEST_F(ProxyStore, learnsFromResults) {
    const ProxyCandidate proxy{ProxyServer::FromString("p:1"), m_host, nullptr};
    const ProxyCandidate direct{ProxyServer::FromString("direct://"), m_host, nullptr};
    open().recordResult(proxy, net::AuthRequired);
    EXPECT_THAT(entries(ProxyConfigDB::LastGood), IsEmpty());
    open().recordResult(direct, net::Connected);
    open().recordResult(proxy, 10061);
    EXPECT_THAT(entries(ProxyConfigDB::LastGood), ElementsAre("DIRECT"));
    EXPECT_THAT(entries(ProxyConfigDB::Detected), ElementsAre("PROXY p:1", "DIRECT"));
}

TEST_F(ProxyStore, takesOverNoMoreThanAllowed) {
    HandedSettings other(
        "[Manual]\nProxy=PROXY manual:1\n[a:443\\Detected\\1]\nProxy=PROXY p:1\n"
        "[a:443\\Detected\\2]\nProxy=nonsense\n[a:443\\Detected\\3]\nProxy=PROXY p:3\n"
        "[a:443\\LastGood]\nProxy=PROXY p:1\nProxyUser=ada\nProxyPass=~!sv1~dW5yZWFkYWJsZQ==\n");
    open().copyEntriesFrom(other, {m_host}, 3);
    EXPECT_THAT(entries(ProxyConfigDB::GlobalManual), IsEmpty());
    EXPECT_THAT(entries(ProxyConfigDB::LastGood), ElementsAre("PROXY p:1"));
    EXPECT_THAT(entries(ProxyConfigDB::Detected), ElementsAre("PROXY p:1"));
}

TEST_F(ProxyStore, ordersTheRoutes) {
    m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.5/24"}}}}}});
    const HostPortPair other{"b", 443};
    add(ProxyConfigDB::Detected, "DIRECT");
    add(ProxyConfigDB::Detected, "PROXY earlier:1");
    add(ProxyConfigDB::Detected, "PROXY detected:1");
    add(ProxyConfigDB::LastGood, "PROXY detected:1");
    add(ProxyConfigDB::HostManual, "PROXY host:1");
    add(ProxyConfigDB::GlobalManual, "PROXY all:1");
    EXPECT_THAT(routes({m_host, other}),
                ElementsAre("a: PROXY all:1", "b: PROXY all:1", "a: PROXY host:1", "a: DIRECT",
                            "b: DIRECT", "a: PROXY detected:1", "a: PROXY earlier:1"));
    open().known()->trust(ProxyServer::FromString("detected:1"), net::Trust::Here,
                          presentNetwork());
    EXPECT_THAT(routes({m_host}),
                ElementsAre("a: PROXY all:1", "a: PROXY host:1", "a: PROXY detected:1", "a: DIRECT",
                            "a: PROXY earlier:1"));
}

// A laptop may have left the network for another while it was connecting.
TEST_F(ProxyStore, trustsAProxyInTheNetworkWhoseScriptHasNamedIt) {
    const auto moveTo = [&](const std::string& address) {
        m_machine.set({{"interfaces", {{{"name", "wlan0"}, {"addresses", {address}}}}}});
        return presentNetwork();
    };
    const std::string cafe = moveTo("10.0.0.5/24"), home = moveTo("192.168.0.5/24");
    const auto proxy = ProxyServer::FromString("p:1");
    open().recordResult({proxy, m_host, {}, net::Trust::Here, cafe}, net::Connected);
    EXPECT_FALSE(open().known()->isTrusted(proxy));
    moveTo("10.0.0.5/24");
    const std::vector<ProxyCandidate> known = open().buildCandidates({m_host});
    EXPECT_TRUE(known[0].proxy == proxy && known[0].isTrusted());
    moveTo("192.168.0.5/24");
    open().recordResult(known[0], net::Connected);
    EXPECT_FALSE(open().known()->isTrusted(proxy));
}

TEST_F(ProxyStore, migratesAnOldStoreOnce) {
    std::ofstream(m_path) << "[General]\nProxyUser=ada\nProxyPass=secret\n"
                             "[Manual]\nProxyMethod=200\nProxyHost=all\nProxyPort=1080\n"
                             "[LastGood]\nProxyMethod=100\nProxyHost=p\nProxyPort=3128\n"
                             "Address=a\nPort=443\nAuthenticationMethod=1\n"
                             "[Detected]\nFirst=1\nSecond=1\nThird=1\n"
                             "[First]\nProxyMethod=0\nAddress=a\nPort=443\n"
                             "[Second]\nProxyMethod=300\nAddress=a\nPort=443\n"
                             "[Third]\nProxyMethod=100\nProxyHost=a/b\nAddress=a\nPort=443\n";
    EXPECT_THAT(entries(ProxyConfigDB::GlobalManual), ElementsAre("SOCKS all:1080 ada/secret"));
    EXPECT_THAT(entries(ProxyConfigDB::LastGood), ElementsAre("PROXY p:3128 ada/secret"));
    EXPECT_THAT(entries(ProxyConfigDB::Detected), ElementsAre("DIRECT ada/secret"));
    EXPECT_THAT(m_store.listSections(),
                UnorderedElementsAre("Manual", "Detected", "Second", "Third", "a:443", "Known"));
    EXPECT_EQ(m_store.getValue("ProxyPass"), "");
    EXPECT_EQ(m_store.getValue("version"), "2");

    m_store.setValue("ProxyMethod", "0", "LastGood");
    m_store.setValue("Address", "b", "LastGood");
    open();
    EXPECT_EQ(m_store.getValue("ProxyMethod", "", "LastGood"), "0");
}

// In a store of an earlier version, which keeps one with each entry.
TEST_F(ProxyStore, takesThePasswordThatWorkedLastAndKeepsTheOther) {
    std::ofstream(m_path) << "[General]\nversion=2\n"
                             "[Manual]\nProxy=PROXY p:1\nProxyUser=ada\nProxyPass=installed\n"
                             "[a:443\\LastGood]\nProxy=PROXY p:1\nProxyUser=ada\nProxyPass=good\n";
    const auto proxy = ProxyServer::FromString("p:1");
    const auto next = [&](net::KnownProxies::Outcome outcome) {
        const auto known = open().known();
        const auto shown = known->beginLogon(proxy);
        known->endLogon(proxy, shown, outcome);
        return describe(proxy, shown);
    };
    open().buildCandidates({m_host});
    using Outcome = net::KnownProxies::Outcome;
    EXPECT_EQ(next(Outcome::Refused), "PROXY p:1 ada/good");
    host::shiftClocks(2min, 0s);
    EXPECT_EQ(next(Outcome::Refused), "PROXY p:1 ada/installed");
    host::shiftClocks(1h, 0s);
    EXPECT_EQ(next(Outcome::Accepted), "PROXY p:1 ada/good");
    EXPECT_EQ(next(Outcome::Refused), "PROXY p:1 ada/good");
    host::shiftClocks(1h, 0s);
    EXPECT_EQ(next(Outcome::Unknown), "PROXY p:1 ada/good");
}

TEST_F(ProxyStore, losesNothingAmongThreads) {
    constexpr int threads = 5, rounds = 2;
    const HostPortPair shared("shared", 1);
    open().Add({}, ProxyConfigDB::GlobalManual,
               {ProxyServer::FromString("m:1"), credential("ada", "x")});
    std::vector<std::jthread> running;
    for (int i = 0; i < threads; ++i) {
        running.emplace_back([&, i] {
            CINIFileConfigDB own(m_path);
            const auto proxy = ProxyServer::FromString("p" + std::to_string(i) + ":1");
            for (int round = 0; round < rounds; ++round) {
                ProxyConfigDB store(own, 's');
                store.known()->setCredential(proxy, credential("ada", "x"));
                store.recordResult({proxy, shared, nullptr}, net::Connected);
                EXPECT_EQ(store.Get(shared, ProxyConfigDB::LastGood).size(), 1);
                const auto manual = store.Get({}, ProxyConfigDB::GlobalManual);
                EXPECT_TRUE(manual.size() == 1 && manual[0].credential);
                store.Add({}, ProxyConfigDB::GlobalManual, manual.at(0));
            }
        });
    }
    running.clear();
    const auto detected = open().Get(shared, ProxyConfigDB::Detected);
    EXPECT_EQ(detected.size(), threads);
    for (const ProxyConfigEntry& entry : detected)
        EXPECT_TRUE(entry.credential);
}

}  // namespace
