#include "config/caching_config_db.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"

using namespace std::chrono_literals;

namespace {

class CachingConfigTest : public testing::Test {
protected:
    const host::TestHost m_host;
    const std::string m_path = m_host.path() + "settings.ini";
    CINIFileConfigDB m_file{m_path};
    CachingConfigDB m_cache{m_file};
};

}  // namespace

TEST_F(CachingConfigTest, asksAgainWhenTheTimeIsOver) {
    m_file.setValue("a", "1");
    EXPECT_EQ(m_cache.getInt("a"), 1);
    m_file.setValue("a", "2");
    EXPECT_EQ(m_cache.getInt("a"), 2) << "nothing is kept without a lifetime";

    m_cache.setLifetimes(24h);
    EXPECT_EQ(m_cache.getInt("a"), 2);
    EXPECT_EQ(m_cache.getInt("b", 5), 5);
    m_file.setValue("a", "3");
    m_file.setValue("b", "3");
    EXPECT_EQ(m_cache.getInt("A"), 2);
    EXPECT_EQ(m_cache.getInt("b", 6), 6) << "that it is missing is kept, not the fallback";
    host::shiftClocks(24h, 24h);
    EXPECT_EQ(m_cache.getInt("a"), 3);
    EXPECT_EQ(m_cache.getInt("b"), 3);
}

TEST_F(CachingConfigTest, knowsItsOwnChanges) {
    m_cache.setLifetimes(24h);
    const auto section = m_cache.openSection("B");
    EXPECT_EQ(m_cache.getInt("a", 0, "b"), 0);
    section->setInt("a", 5);
    EXPECT_EQ(m_cache.getInt("a", 0, "b"), 5);
    EXPECT_EQ(m_file.getInt("a", 0, "b"), 5);
    section->deleteValue("A");
    EXPECT_EQ(m_cache.getInt("a", 0, "b"), 0);
    section->setInt("a", 6);
    m_cache.deleteSection("");
    EXPECT_EQ(section->getInt("a"), 0);
}

TEST_F(CachingConfigTest, countsWhatItKnowsWhileTheOtherStoreIsAway) {
    m_cache.setLifetimes(24h);
    m_cache.setInt("read", 1);
    EXPECT_EQ(m_cache.getInt("read"), 1);
    m_cache.setInt("written", 2);
    m_cache.setInt("removed", 3, "A");
    std::filesystem::remove(m_path);
    std::filesystem::create_symlink(m_path, m_path);  // fails as without free descriptors
    EXPECT_FALSE(m_cache.setInt("set now", 4));
    m_cache.deleteSection("A");
    for (int day = 0; day < 2; ++day) {
        EXPECT_EQ(m_cache.getInt("read"), 1);
        EXPECT_EQ(m_cache.getInt("written"), 2);
        EXPECT_EQ(m_cache.getInt("removed", 0, "A"), 0);
        EXPECT_EQ(m_cache.getInt("set now"), 4);
        host::shiftClocks(24h, 24h);
    }
    EXPECT_THROW(m_cache.getInt("never read"), std::runtime_error);

    std::filesystem::remove(m_path);
    EXPECT_EQ(m_cache.getInt("set now"), 4) << "to be stored with the next change";
}
