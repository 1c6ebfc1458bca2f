#include "runtime/clocks.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "host/clock.h"

using namespace std::chrono_literals;

TEST(Clocks, areShiftedTogether) {
    const int64_t wall = clocks::wallSeconds();
    const int64_t monotonic = clocks::monotonicSeconds();
    host::shiftClocks(24h, 1h);
    EXPECT_GE(clocks::wallSeconds(), wall + 24 * 3600);
    EXPECT_GE(clocks::monotonicSeconds(), monotonic + 3600);
}

TEST(Clocks, BeginWithNothingRecent) {
    const std::chrono::seconds to1970(100 - clocks::wallSeconds());
    host::shiftClocks(to1970, 0s);
    EXPECT_FALSE(clocks::isRecent(0, 3600));
    EXPECT_TRUE(clocks::isRecent(50, 3600));
    host::shiftClocks(-to1970, 0s);
}

TEST(Clocks, UtcOffsetIsFoldedIntoHalfADay) {
    const struct {
        const char* zone;
        int offset;
    } cases[] = {{"AAA-1", 3600}, {"AAA+11", -39600}, {"AAA-12", 43200}, {"AAA-14", -36000}};
    for (const auto& [zone, offset] : cases) {
        setenv("TZ", zone, 1);
        EXPECT_EQ(clocks::utcOffsetSeconds(), offset) << zone;
    }
}
