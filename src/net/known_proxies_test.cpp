#include "net/known_proxies.h"

#include <gtest/gtest.h>

#include <future>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"
#include "runtime/clocks.h"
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
    static void pass(std::chrono::hours time) { host::shiftClocks(time, time); }
    void restart() {
        m_machine.system("/proc/sys/kernel/random/boot_id", std::to_string(++m_restarts) + '\n');
        host::shiftClocks(0s, -std::chrono::seconds(clocks::monotonicSeconds()));
    }

    host::TestHost m_machine;
    CINIFileConfigDB m_store{m_machine.path() + "proxy.ini"};
    const ProxyServer m_proxy = ProxyServer::FromString("Proxy:3128");
    int m_restarts = 0;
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

// Each time brings the user's account nearer to being locked.
TEST_F(KnownProxiesTest, showsAPasswordOfYesterdayFromOneThreadFirst) {
    KnownProxies known = open();
    known.setCredential(m_proxy, user("old"));
    known.endLogon(m_proxy, known.beginLogon(m_proxy), Outcome::Accepted);
    EXPECT_TRUE(known.beginLogon(m_proxy));
    EXPECT_TRUE(known.beginLogon(m_proxy));
    pass(24h);
    const auto first = known.beginLogon(m_proxy);
    auto second = std::async(std::launch::async, [&] { return known.beginLogon(m_proxy); });
    EXPECT_EQ(second.wait_for(100ms), std::future_status::timeout);
    known.endLogon(m_proxy, first, Outcome::Refused);
    EXPECT_FALSE(second.get());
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

TEST_F(KnownProxiesTest, showsThePasswordAfterThreeDaysInTheFirstNetwork) {
    moveTo("0f");
    KnownProxies known = open();
    known.insistsOnHiding(m_proxy);
    pass(71h);
    EXPECT_FALSE(known.mayLogOnInClear(m_proxy));
    pass(2h);
    EXPECT_TRUE(known.mayLogOnInClear(m_proxy));
    known.endLogon(m_proxy, known.credential(m_proxy), Outcome::AcceptedInClear);
    moveTo("ca");  // or to the network behind a new gateway
    EXPECT_TRUE(known.mayLogOnInClear(m_proxy));
}

TEST_F(KnownProxiesTest, showsThePasswordElsewhereOnTheFourthDay) {
    const std::vector<std::chrono::hours> eachDay = {24h, 24h, 24h},
                                          mondayWednesdayFriday = {48h, 48h, 72h};
    for (const auto& gaps : {eachDay, mondayWednesdayFriday}) {
        for (const bool isOffAtNight : {false, true}) {
            moveTo("0f");
            open().insistsOnHiding(m_proxy);
            moveTo("ca");
            for (const auto gap : gaps) {
                EXPECT_FALSE(open().mayLogOnInClear(m_proxy));
                pass(8h);
                EXPECT_FALSE(open().mayLogOnInClear(m_proxy));
                pass(gap - 8h);
                if (isOffAtNight)
                    restart();
            }
            EXPECT_TRUE(open().mayLogOnInClear(m_proxy));
        }
    }
}

// From Friday evening to Monday morning.
TEST_F(KnownProxiesTest, showsItToNoStrangerOnAWeekend) {
    for (const auto clockSet : {0h, 100h, -100h}) {  // by him
        for (const int hoursToRestart : {100, 12, 3}) {
            moveTo("0f");
            open().insistsOnHiding(m_proxy);
            moveTo("ca");
            open().insistsOnHiding(m_proxy);  // he may begin like that
            for (int hour = 0; hour < 63; hour += 3) {
                ASSERT_FALSE(open().mayLogOnInClear(m_proxy)) << clockSet.count() << ' ' << hour;
                if (hour == 6) {
                    host::shiftClocks(clockSet, 0s);
                    ASSERT_FALSE(open().mayLogOnInClear(m_proxy));
                }
                pass(3h);
                if (hour % hoursToRestart == 0)
                    restart();
            }
        }
    }
}

// Each start is in the same old year, until the network sets the clock.
TEST_F(KnownProxiesTest, countsTheDaysOfAMachineWhoseClockHasNoBattery) {
    for (const std::string gateway : {"0f", "ca"}) {
        moveTo("0f");
        open().insistsOnHiding(m_proxy);
        moveTo(gateway);
        for (int hour = 0; hour <= 72; hour += 8) {
            restart();
            const auto behind = std::chrono::seconds(clocks::wallSeconds() - 1'000'000'000);
            host::shiftClocks(-behind, 0s);
            EXPECT_FALSE(open().mayLogOnInClear(m_proxy)) << gateway << ' ' << hour;
            host::shiftClocks(behind, 0s);
            EXPECT_EQ(open().mayLogOnInClear(m_proxy), hour == 72) << gateway << ' ' << hour;
            pass(8h);
        }
    }
}

TEST_F(KnownProxiesTest, waitsForNoTimeThatAWrongClockHasLeft) {
    constexpr auto aYear = 365 * 24h;
    moveTo("0f");
    host::shiftClocks(aYear, 0s);
    open().insistsOnHiding(m_proxy);
    host::shiftClocks(-aYear, 0s);
    pass(1h);
    EXPECT_FALSE(open().mayLogOnInClear(m_proxy));
    pass(72h);
    EXPECT_TRUE(open().mayLogOnInClear(m_proxy));
}

// They have stored the time alone, also where there was none, and later how long it was wanted.
TEST_F(KnownProxiesTest, knowsWhatEarlierVersionsHaveStored) {
    const std::string section = "Known\\proxy proxy:3128";
    m_store.setValue("wantedIn", "c0a80001020000000001=259200", section);
    m_store.setValue("wanted", "1000000000", section);
    for (const auto& [hides, isShown] : {std::pair("0", true), std::pair("1000000000", false)}) {
        m_store.setValue("hides", hides, section);
        EXPECT_EQ(open().mayLogOnInClear(m_proxy), isShown) << hides;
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
