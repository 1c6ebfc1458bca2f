#include "runtime/clocks.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <limits>

#include "host/clock.h"

using namespace std::chrono_literals;

TEST(Clocks, AreShiftedTogetherWithWhatWaits) {
    const int64_t wall = clocks::wallSeconds();
    const int64_t monotonic = clocks::monotonicSeconds();
    const clocks::Deadline deadline(3600'000);
    EXPECT_FALSE(deadline.isPassed());
    EXPECT_EQ(deadline.slice(), 250ms);

    host::shiftClocks(24h, 1h);

    EXPECT_GE(clocks::wallSeconds(), wall + 24 * 3600);
    EXPECT_GE(clocks::monotonicSeconds(), monotonic + 3600);
    EXPECT_TRUE(deadline.isPassed());
    EXPECT_EQ(deadline.slice(), 0ms);
}

TEST(Clocks, DeadlineWithoutLimitNeverPasses) {
    for (const int64_t limit :
         {int64_t(-1), std::numeric_limits<int64_t>::min(), std::numeric_limits<int64_t>::max(),
          std::numeric_limits<int64_t>::max() / 1000}) {
        const clocks::Deadline deadline(limit);
        EXPECT_FALSE(deadline.isPassed()) << limit;
        EXPECT_EQ(deadline.slice(), 250ms) << limit;
    }
    EXPECT_TRUE(clocks::Deadline(0).isPassed());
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
