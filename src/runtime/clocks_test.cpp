/*
 * Moves the host's clocks by hand and checks what the clocks functions make of it. Shifts are
 * relative and add up, the wall clock's first and the monotonic clock's second. So the tests that
 * travel to 1970 or through a year undo their wall shift at the end.
 */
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
    // Sets the wall clock to 100 seconds after the epoch. Time 0 is then just 100 seconds ago,
    // within the 3600 asked for, and still must not count as recent, while 50 does.
    const std::chrono::seconds to1970(100 - clocks::wallSeconds());
    host::shiftClocks(to1970, 0s);
    EXPECT_FALSE(clocks::isRecent(0, 3600));
    EXPECT_TRUE(clocks::isRecent(50, 3600));
    host::shiftClocks(-to1970, 0s);
}

TEST(Clocks, UtcOffsetIsThatOfStandardTimeWithinHalfADay) {
    // POSIX zones count west as positive, so AAA+11 gives -39600. AAA-14 would be 50400, beyond
    // half a day, and becomes 50400 - 86400 = -36000.
    const struct {
        const char* zone;
        int offset;
    } cases[] = {
        {"AAA-1", 3600},
        {"AAA+11", -39600},
        {"AAA-12", 43200},
        {"AAA-14", -36000},
        {"GMT0BST,M3.5.0/1,M10.5.0", 0},
        {"IST-1GMT0,M10.5.0,M3.5.0/1", 0},           // Ireland's winter
        {"NZST-12NZDT,M9.5.0,M4.1.0/3", 43200},      // summer begins in September
        {"<+01>-1<+00>0,J32/2,J67/3", 3600},         // Morocco's Ramadan
        {"<-04>4<-03>,M9.1.6/24,M4.1.6/24", -14400}  // Chile, where summer time lasts seven months
    };
    for (int week = 0; week < 53; ++week) {
        for (const auto& [zone, offset] : cases) {
            setenv("TZ", zone, 1);
            EXPECT_EQ(clocks::utcOffsetSeconds(), offset) << zone << " in week " << week;
        }
        host::shiftClocks(7 * 24h, 0s);
    }
    host::shiftClocks(-53 * 7 * 24h, 0s);
}
