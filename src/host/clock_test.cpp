#include "host/clock.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "host/thread.h"

using namespace std::chrono_literals;

TEST(Clock, shiftMovesBothClocks) {
    const auto wall = host::wallTime();
    const auto monotonic = host::monotonicTime();
    host::shiftClocks(-24h, 1h);
    EXPECT_LT(host::wallTime(), wall - 23h);
    EXPECT_GE(host::monotonicTime(), monotonic + 1h);
}

TEST(Clock, offsetFollowsTheTimeZoneAndTheSeason) {
    const auto january = std::chrono::seconds(1736942400);
    const auto july = std::chrono::seconds(1752580800);
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    EXPECT_EQ(host::utcOffset(january), 3600);
    EXPECT_EQ(host::utcOffset(july), 7200);
    setenv("TZ", "XXX+3:30", 1);
    EXPECT_EQ(host::utcOffset(january), -12600);
}

TEST(Thread, hasNameAndNumberOfItsOwn) {
    char name[16] = "";
    uint32_t number = 0;
    std::thread([&] {
        host::nameThread("a name of more than 15 bytes");
        pthread_getname_np(pthread_self(), name, sizeof name);
        number = host::threadId();
    }).join();
    EXPECT_STREQ(name, "a name of more ");
    EXPECT_NE(number, host::threadId());
}
