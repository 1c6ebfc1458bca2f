#include "platform/date_time.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

TEST(DateTime, isWrittenForHttp) {
    EXPECT_EQ(CDateTime(784111777).asHTTPDate(), "Sun, 06 Nov 1994 08:49:37 GMT");
    EXPECT_EQ(CDateTime(951782400).asHTTPDate(), "Tue, 29 Feb 2000 00:00:00 GMT");
}

TEST(DateTime, isReadAsOnTheWall) {
    setenv("TZ", "EST5EDT,M3.2.0,M11.1.0", 1);
    tzset();
    EXPECT_EQ(CDateTime(1719792000).local(), (CDateTime::Fields{2024, 6, 30, 20, 0, 0}));
    EXPECT_EQ(CDateTime(1704067200).local(), (CDateTime::Fields{2023, 12, 31, 19, 0, 0}));
}
