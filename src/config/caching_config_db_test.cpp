#include "config/caching_config_db.h"

#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "host/clock.h"
#include "host/testing.h"

using namespace std::chrono_literals;

TEST(CachingConfigDB, asksAgainWhenTheTimeIsOver) {
    const host::TestHost host;
    CINIFileConfigDB file(host.path() + "settings.ini");
    CachingConfigDB cache(file);
    file.setValue("a", "1");
    EXPECT_EQ(cache.getInt("a"), 1);
    file.setValue("a", "2");
    EXPECT_EQ(cache.getInt("a"), 2) << "nothing is kept without a lifetime";

    cache.setLifetimes(24h);
    EXPECT_EQ(cache.getInt("a"), 2);
    EXPECT_EQ(cache.getInt("b", 5), 5);
    file.setValue("a", "3");
    file.setValue("b", "3");
    EXPECT_EQ(cache.getInt("A"), 2);
    EXPECT_EQ(cache.getInt("b", 6), 6) << "that it is missing is kept, not the fallback";
    host::shiftClocks(24h, 24h);
    EXPECT_EQ(cache.getInt("a"), 3);
    EXPECT_EQ(cache.getInt("b"), 3);

    EXPECT_TRUE(cache.setInt("A", 4));
    EXPECT_EQ(file.getInt("a"), 4);
    EXPECT_EQ(cache.getInt("a"), 4);
    cache.deleteValue("a");
    EXPECT_EQ(cache.getInt("a"), 0);
    cache.deleteSection("");
    EXPECT_EQ(cache.getInt("b"), 0);

    const auto section = cache.openSection("B");
    EXPECT_EQ(cache.getInt("a", 0, "b"), 0);
    section->setInt("a", 5);
    EXPECT_EQ(cache.getInt("a", 0, "b"), 5);
}
