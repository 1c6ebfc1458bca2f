#include "net/proxy_searches.h"

#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"

using namespace std::chrono_literals;

namespace {

class Searches : public testing::Test {
protected:
    Searches() { moveTo("10.0.0.5/24"); }

    void moveTo(const std::string& address) {
        m_machine.set({{"interfaces", {{{"name", "eth0"}, {"addresses", {address}}}}}});
    }
    // After a failure to connect. It is done then, and finds nothing.
    bool isDue() {
        m_searches.failedToConnect();
        const bool isDue = m_searches.isAnotherDue(false);
        if (isDue)
            m_searches.begun();
        return isDue;
    }

    host::TestHost m_machine;
    CINIFileConfigDB m_store{m_machine.path() + "proxy.ini"};
    ProxySearches m_searches{m_store, {"b:1", "a:1", "b:1"}};
};

TEST_F(Searches, areDueWhereProxiesMayBeOthers) {
    EXPECT_TRUE(m_searches.isFirst());
    m_searches.found();
    EXPECT_FALSE(ProxySearches(m_store, {"a:1", "b:1"}).isFirst());
    EXPECT_FALSE(isDue());
    EXPECT_TRUE(m_searches.isAnotherDue(true));

    // Once in a quarter of an hour, but at once in the next network.
    moveTo("10.1.0.5/24");
    EXPECT_FALSE(m_searches.wasLastInVain());
    EXPECT_TRUE(isDue());
    EXPECT_TRUE(m_searches.wasLastInVain());
    EXPECT_FALSE(isDue());
    host::shiftClocks(901s, 0s);
    EXPECT_TRUE(isDue());
    moveTo("fe80::1/64");
    EXPECT_FALSE(isDue());
    moveTo("10.2.0.5/24");
    EXPECT_TRUE(isDue());
    m_searches.found();
    host::shiftClocks(901s, 0s);
    EXPECT_FALSE(isDue());
    m_searches.connected();
    EXPECT_FALSE(m_searches.wasLastInVain());
}

TEST_F(Searches, areDueEachHourWhenNothingHelps) {
    m_searches.found();
    m_searches.connected();
    EXPECT_FALSE(isDue());
    host::shiftClocks(59min, 0s);
    EXPECT_FALSE(isDue());
    host::shiftClocks(1min, 0s);
    EXPECT_TRUE(isDue());
    host::shiftClocks(59min, 0s);
    EXPECT_FALSE(isDue());
    host::shiftClocks(1min, 0s);
    EXPECT_TRUE(isDue());
}

TEST_F(Searches, areDueEachDay) {
    m_searches.found();
    host::shiftClocks(24h - 1s, 0s);
    EXPECT_FALSE(isDue());
    EXPECT_FALSE(m_searches.isLastOld());
    host::shiftClocks(1s, 0s);
    EXPECT_TRUE(m_searches.isLastOld());
    EXPECT_TRUE(isDue());
    EXPECT_FALSE(m_searches.isLastOld());

    // Also when the clock was ahead.
    m_searches.found();
    host::shiftClocks(-48h, 0s);
    EXPECT_TRUE(m_searches.isLastOld());
    EXPECT_TRUE(isDue());
}

}  // namespace
