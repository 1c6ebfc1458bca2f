#include "text/hex.h"

#include <gtest/gtest.h>

namespace {

TEST(Hex, goesBothWays) {
    const std::string bytes("\0\x7f\x80\xff", 4);
    EXPECT_EQ(toHex(bytes), "007f80ff");
    EXPECT_EQ(fromHex("007F80ff"), bytes);
    EXPECT_EQ(fromHex(""), "");
}

TEST(Hex, refusesWhatIsNoByte) {
    for (const char* text : {"0", "000", "0g", " 0", "-1", "+1", "0x"})
        EXPECT_FALSE(fromHex(text)) << text;
}

}  // namespace
