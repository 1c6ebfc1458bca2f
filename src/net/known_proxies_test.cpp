#include "net/known_proxies.h"

#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"

using namespace std::chrono_literals;
using net::KnownProxies;
using net::ProxyServer;
using Outcome = net::KnownProxies::Outcome;

namespace {

class KnownProxiesTest : public testing::Test {
protected:
    KnownProxies open() { return {m_store.openSection("Known"), 's'}; }
    static std::shared_ptr<ICredential> user(std::string password) {
        return net::makeProxyCredential("ada", password.data(), password.size());
    }

    // To the network behind that gateway.
    void moveTo(const std::string& gateway) {
        m_machine.set({{"interfaces",
                        {{{"name", "wlan0"},
                          {"hardware", "02:00:00:00:00:05"},
                          {"addresses", {"192.168.0.94/24"}},
                          {"gateway", "192.168.0.1"},
                          {"gatewayHardware", "02:00:00:00:01:" + gateway}}}}});
    }

    host::TestHost m_machine;
    CINIFileConfigDB m_store{m_machine.path() + "proxy.ini"};
    const ProxyServer m_proxy = ProxyServer::FromString("Proxy:3128");
};

TEST_F(KnownProxiesTest, keepsInMemoryWhatCannotBeStored) {
    KnownProxies known = open();
    {
        const host::FileSizeLimit fullDisk(0);
        known.setCredential(m_proxy, user("x"));
        EXPECT_TRUE(known.beginLogon(m_proxy));
        known.endLogon(m_proxy, known.credential(m_proxy), Outcome::AcceptedInClear);
        EXPECT_TRUE(known.credential(m_proxy));
    }
    EXPECT_FALSE(open().credential(m_proxy));
    known.endLogon(m_proxy, known.credential(m_proxy), Outcome::AcceptedInClear);
    EXPECT_TRUE(open().credential(ProxyServer::FromString("proxy:3128")));
}

TEST_F(KnownProxiesTest, remembersARefusalAfterARestart) {
    KnownProxies known = open();
    known.setCredential(m_proxy, user("x"));
    known.endLogon(m_proxy, user("x"), Outcome::Refused);
    EXPECT_FALSE(open().beginLogon(m_proxy));
    host::shiftClocks(2min, 0s);
    EXPECT_TRUE(open().beginLogon(m_proxy));
}

TEST_F(KnownProxiesTest, knowsWhoAsksInVain) {
    KnownProxies known = open();
    EXPECT_FALSE(known.beginLogon(m_proxy));
    EXPECT_FALSE(known.withoutPassword());  // anybody may have announced it
    known.trust(m_proxy, net::Trust::Always);
    EXPECT_EQ(known.withoutPassword(), ProxyServer::FromString("proxy:3128"));
    known.setCredential(m_proxy, user("x"));
    EXPECT_FALSE(known.withoutPassword());
}

TEST_F(KnownProxiesTest, tellsAnotherProcessNoPasswordAndTakesOneOnlyForWantOfIts) {
    KnownProxies known = open();
    known.setCredential(m_proxy, user("x"));
    known.endLogon(m_proxy, user("x"), Outcome::Accepted);

    KnownProxies other(m_store.openSection("Other"), 's');
    known.copyFactsTo(other);
    EXPECT_FALSE(other.credential(m_proxy));
    EXPECT_FALSE(other.mayLogOnInClear(m_proxy));

    // Also before the proxy has been asked again.
    const auto theirs = user("y");
    KnownProxies restarted = open();
    restarted.offerCredential(m_proxy, theirs);
    EXPECT_NE(restarted.credential(m_proxy), theirs);
    restarted.endLogon(m_proxy, user("x"), Outcome::Refused);
    restarted.offerCredential(m_proxy, theirs);
    EXPECT_EQ(restarted.credential(m_proxy), theirs);
    EXPECT_TRUE(open().beginLogon(m_proxy));
}

TEST_F(KnownProxiesTest, showsAReservedPasswordOnceThePresentOneIsRefused) {
    open().setCredential(m_proxy, user("present"));
    open().reserveCredential(m_proxy, user("new"));
    KnownProxies known = open();
    const auto logOn = [&](Outcome outcome) {
        const auto shown = known.beginLogon(m_proxy);
        known.endLogon(m_proxy, shown, outcome);
        const auto credential = toUsernamePasswordCredential(shown);
        return credential ? secureWideToUtf8(credential->getPassword()).data() : std::string();
    };
    EXPECT_EQ(logOn(Outcome::Accepted), "present");
    EXPECT_EQ(logOn(Outcome::Refused), "present");
    EXPECT_EQ(logOn(Outcome::Accepted), "new");

    // One that is refused has been waiting for it.
    EXPECT_EQ(logOn(Outcome::Refused), "new");
    EXPECT_EQ(logOn(Outcome::Unknown), "");
    known.reserveCredential(m_proxy, user("newer"));
    EXPECT_EQ(logOn(Outcome::Accepted), "newer");
}

TEST_F(KnownProxiesTest, showsAReservedPasswordAlsoAfterOneThatHasReplacedAnother) {
    KnownProxies known = open();
    known.setCredential(m_proxy, user("before"));
    known.setCredential(m_proxy, user("present"));
    known.endLogon(m_proxy, user("present"), Outcome::Accepted);
    known.reserveCredential(m_proxy, user("new"));
    known.endLogon(m_proxy, user("present"), Outcome::Refused);
    const auto shown = toUsernamePasswordCredential(known.beginLogon(m_proxy));
    ASSERT_TRUE(shown);
    EXPECT_STREQ(secureWideToUtf8(shown->getPassword()).data(), "new");
}

TEST_F(KnownProxiesTest, showsAReservedPasswordNoMoreWhenSomebodyHasEnteredIt) {
    KnownProxies known = open();
    known.setCredential(m_proxy, user("present"));
    known.reserveCredential(m_proxy, user("new"));
    known.setCredential(m_proxy, user("new"));
    known.endLogon(m_proxy, user("new"), Outcome::Accepted);
    known.endLogon(m_proxy, user("new"), Outcome::Refused);
    EXPECT_FALSE(known.beginLogon(m_proxy));
}

TEST_F(KnownProxiesTest, showsNoStrangerAPasswordThatIsHiddenElsewhere) {
    moveTo("0f");
    open().insistsOnHiding(m_proxy);
    moveTo("ca");
    open().insistsOnHiding(m_proxy);  // he may begin like that
    EXPECT_FALSE(open().mayLogOnInClear(m_proxy));
    host::shiftClocks(100h, 0s);  // he may set that one
    EXPECT_FALSE(open().mayLogOnInClear(m_proxy));
    KnownProxies known = open();
    // Now and then, with a start of the machine in between or without.
    for (const auto uptime : {100h, 2h}) {
        host::shiftClocks(100h, uptime);
        EXPECT_FALSE(known.mayLogOnInClear(m_proxy));
    }
    for (int week = 0; week < 10; ++week) {
        host::shiftClocks(24h * 7 - 3h, 24h * 7 - 3h);
        EXPECT_FALSE(known.mayLogOnInClear(m_proxy));
        host::shiftClocks(3h, 3h);
        EXPECT_FALSE(known.mayLogOnInClear(m_proxy));
    }
    moveTo("0f");
    EXPECT_TRUE(known.mayLogOnInClear(m_proxy));
    known.endLogon(m_proxy, known.credential(m_proxy), Outcome::AcceptedInClear);
    moveTo("ca");  // or to the network behind a new gateway
    EXPECT_TRUE(known.mayLogOnInClear(m_proxy));
}

// They have stored the time alone, also where there was none.
TEST_F(KnownProxiesTest, knowsWhatEarlierVersionsHaveStored) {
    for (const auto& [hides, isShown] : {std::pair("0", true), std::pair("1000000000", false)}) {
        m_store.setValue("hides", hides, "Known\\proxy proxy:3128");
        EXPECT_EQ(open().mayLogOnInClear(m_proxy), isShown) << hides;
    }
}

// Together with its gateways, that of the cable and that of the Wi-Fi.
TEST_F(KnownProxiesTest, showsThePasswordToAProxyThatHasHiddenItBefore) {
    // Off at night, the machine begins its monotonic clock anew.
    for (const auto night : {16h, -8h}) {
        moveTo("0f");
        open().insistsOnHiding(m_proxy);
        int hours = 0;
        for (; hours < 100; ++hours) {
            moveTo(hours % 8 < 4 ? "0a" : "0b");
            if (open().mayLogOnInClear(m_proxy))
                break;
            host::shiftClocks(1h, 1h);
            if (hours % 8 == 7)
                host::shiftClocks(16h, night);
        }
        EXPECT_EQ(hours, 4 * 8) << night.count();
    }
}

TEST_F(KnownProxiesTest, forgetsThoseWithoutAPasswordFirst) {
    KnownProxies known = open();
    known.setCredential(m_proxy, user("x"));
    for (int i = 0; i < 60; ++i)
        known.insistsOnHiding(ProxyServer::FromString("p" + std::to_string(i) + ":1"));
    EXPECT_EQ(m_store.listSections("Known").size(), 50);
    EXPECT_TRUE(open().credential(m_proxy));
    EXPECT_FALSE(open().mayLogOnInClear(ProxyServer::FromString("p59:1")));
}

}  // namespace
