#include "agent/update/updater_client.h"

#include <gtest/gtest.h>

#include <fstream>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"
#include "runtime/clocks.h"

using namespace std::chrono_literals;

namespace {

class UpdaterClient : public testing::Test {
protected:
    const host::TestHost m_machine;
    CINIFileConfigDB m_settings{m_machine.path() + "settings.ini"};
    CAutoUpdaterClient m_updater{m_settings};
};

TEST_F(UpdaterClient, forgetsItsAttemptsWithTheirInstallers) {
    const std::string copy = m_machine.path() + "installer";
    std::ofstream(copy) << "program";
    m_settings.setValue("autoupdate_installer", copy);
    m_settings.setValue("autoupdate_cached_installer", m_machine.path() + "gone");
    m_settings.setValue("autoupdate_attempt_count", "3");
    m_settings.setValue("autoupdate_delay_timestamp", "1700000000");
    EXPECT_EQ(m_updater.autoUpdateDelayTimestamp(), 1700000000);

    m_updater.clearAutoUpdateState();
    EXPECT_EQ(m_updater.autoUpdateDelayTimestamp(), 0);
    EXPECT_EQ(m_settings.getInt("autoupdate_attempt_count", 7), 7);
    EXPECT_FALSE(CPath(copy).exists());
    EXPECT_FALSE(m_settings.getStored("autoupdate_installer", {}));
    EXPECT_FALSE(m_settings.getStored("autoupdate_cached_installer", {}));
}

TEST_F(UpdaterClient, asksLessOftenEachTime) {
    for (const int minutes : {1, 4, 9}) {
        m_updater.beginAttempt();
        EXPECT_NEAR(double(m_updater.autoUpdateDelayTimestamp() - clocks::wallSeconds()),
                    60 * minutes, 5);
    }
    m_settings.setInt("autoupdate_attempt_count", 2147483647);
    m_updater.beginAttempt();
    EXPECT_NEAR(double(m_updater.autoUpdateDelayTimestamp() - clocks::wallSeconds()), 21660, 5);
}

TEST_F(UpdaterClient, doesntWaitForADateThatAWrongClockHasSet) {
    host::shiftClocks(24h, 0s);
    m_updater.beginAttempt();
    host::shiftClocks(-24h, 0s);
    EXPECT_EQ(m_updater.autoUpdateDelayTimestamp(), 0);
}

TEST_F(UpdaterClient, makesNoAttemptThatItCannotCount) {
    CINIFileConfigDB settings("/proc/settings.ini");
    EXPECT_THROW(CAutoUpdaterClient(settings).beginAttempt(), std::runtime_error);
}

TEST_F(UpdaterClient, knowsItsBuild) {
    EXPECT_EQ(m_updater.clientVersion(), FennorVersion());
    m_settings.setValue("build_version", "25.1");
    m_settings.setValue("build_revision", "r1");
    m_settings.setValue("build_date", "d1");
    EXPECT_EQ(m_updater.clientVersion().toString(), "25.1;r1;d1;");
}

}  // namespace
