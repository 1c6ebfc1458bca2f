#include "platform/error_category.h"

#include <gtest/gtest.h>

#include "host/error.h"

using namespace misc::win32;

TEST(ErrorCategory, TextsAreThoseOfTheSystem) {
    const std::string denied = host::errorText(5);
    EXPECT_EQ(makeWin32ErrorCode(5).message(), denied);
    EXPECT_EQ(makeNtStatusErrorCode(0xC0000999).message(), "OSError(0xc0000999)");
    EXPECT_EQ(std::system_error(makeHResultErrorCode(0x80070005), "Open failed.").what(),
              "Open failed.: [80070005h] " + denied);
    EXPECT_NE(makeWin32ErrorCode(5), makeNtStatusErrorCode(5));
}
