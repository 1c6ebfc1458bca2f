#include "agent/core/last_contact.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"
#include "runtime/clocks.h"

using namespace std::chrono_literals;

namespace {

using clocks::aDay;

class LastContact : public testing::Test {
protected:
    const host::TestHost m_machine;
    CINIFileConfigDB m_store{m_machine.path() + "data/settings.ini"};  // no such folder at first
    harlen::HarlenClientSettings m_settings{m_store};
    harlen::LastContact m_contact{m_settings};
};

TEST_F(LastContact, isLostAfterTheAllowedDays) {
    const int64_t now = clocks::wallSeconds();
    const struct {
        int64_t heartbeat;
        const char* days;
        bool isLost;
    } cases[] = {
        {now - 25 * 3600, "1", true},
        {now - 23 * 3600, "1", false},
        {0, "1", false},
        {now - 179 * aDay, "0", false},
        {now - 181 * aDay, "0", true},
        {now - 181 * aDay, "-1", false},
        {1, "18446744073709551615", false},
        {now + 1800, "1", false},
    };
    m_settings.setSecondsInVain(aDay);
    for (const auto& [heartbeat, days, isLost] : cases) {
        m_settings.setOnlineHeartbeat(heartbeat);
        m_store.setValue("max_offline_days", days);
        EXPECT_EQ(m_contact.isLost(), isLost) << heartbeat << " " << days;
    }
}

TEST_F(LastContact, isLostOnlyAfterADayInVain) {
    m_settings.setOnlineHeartbeat(1);
    const auto miss = [this](int minutes) {
        for (int i = 0; i < minutes; ++i)
            m_contact.missForAMinute();
        return m_contact.isLost();
    };
    EXPECT_FALSE(miss(24 * 60 - 1));
    EXPECT_TRUE(miss(1));

    const int64_t now = clocks::wallSeconds();
    m_settings.setOnlineHeartbeat(now);  // that clock was wrong
    EXPECT_FALSE(miss(1));
    m_settings.setOnlineHeartbeat(1);
    EXPECT_FALSE(miss(1));
}

TEST_F(LastContact, staysTrueWhenTheClockIsSetAndTheDiskIsFull) {
    m_contact.renew();
    EXPECT_FALSE(m_contact.store());
    host::shiftClocks(200 * 24h, 1min);
    m_settings.setSecondsInVain(aDay);
    EXPECT_FALSE(m_contact.isLost());
    m_contact.store();
    EXPECT_FALSE(harlen::LastContact(m_settings).isLost()) << "after a restart";

    std::filesystem::create_directory(m_machine.path() + "data");
    EXPECT_TRUE(m_contact.store());
    CINIFileConfigDB disk(m_machine.path() + "data/settings.ini");
    EXPECT_NEAR(harlen::HarlenClientSettings(disk).onlineHeartbeat(), clocks::wallSeconds() - 60,
                5);

    host::shiftClocks(-200 * 24h, 0s);
    m_contact.store();
    EXPECT_NEAR(m_settings.onlineHeartbeat(), clocks::wallSeconds() - 60, 5);
}

}  // namespace
