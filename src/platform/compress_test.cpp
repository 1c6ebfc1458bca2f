#include "platform/compress.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(Compress, PacksAndUnpacks) {
    for (const std::string& text : {""s, "picture"s, std::string(1 << 20, '\0')}) {
        for (int type : {1, 2, 3}) {
            const std::string packed = compressString(text, type);
            EXPECT_EQ(packed[0], '\xBC');
            EXPECT_LT(packed.size(), text.size() / 200 + 30);
            EXPECT_EQ(decompressString(packed), text);
        }
    }
    EXPECT_EQ(compressString("picture").substr(0, 5), "\xBC\x07\0\0\0"s);
}

TEST(Compress, LeavesOtherTextsAlone) {
    EXPECT_EQ(decompressString(""), "");
    EXPECT_EQ(decompressString("plain"), "plain");
    EXPECT_EQ(decompressString("\xB0\xBC"), "\xBC");
}

TEST(Compress, UnpacksNoMoreThanItMay) {
    const std::string largest(16 << 20, 'a');
    EXPECT_EQ(decompressString(compressString(largest)), largest);
    EXPECT_EQ(decompressString(compressString(largest + "a")), "");
}

TEST(Compress, GivesNothingForDamagedBytes) {
    const std::string packed = compressString(std::string(1000, 'a'));
    for (size_t length = 1; length < packed.size(); ++length)
        EXPECT_EQ(decompressString(packed.substr(0, length)), "") << length;

    for (const std::string& length : {"\xFF\xFF\xFF\xFF"s, "\xE7\x03\0\0"s, "\xE9\x03\0\0"s})
        EXPECT_EQ(decompressString(std::string(packed).replace(1, 4, length)), "");
}
