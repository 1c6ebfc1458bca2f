#include "platform/date_time.h"

#include <gtest/gtest.h>

TEST(DateTime, isWrittenForHttp) {
    EXPECT_EQ(CDateTime(784111777).asHTTPDate(), "Sun, 06 Nov 1994 08:49:37 GMT");
    EXPECT_EQ(CDateTime(951782400).asHTTPDate(), "Tue, 29 Feb 2000 00:00:00 GMT");
}
