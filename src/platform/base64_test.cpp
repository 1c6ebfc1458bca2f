#include "platform/base64.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(Base64, EncodesAndDecodes) {
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
        {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xFB\xFF\xFE\0"s, "+//+AA=="},
    };
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(base64Encode(bytes), text);
        EXPECT_EQ(base64Encode(bytes, false), text.substr(0, text.find('=')));
        EXPECT_EQ(base64Decode(text), bytes);
    }
}

TEST(Base64, TakesLongTexts) {
    std::string bytes(10'000'000, '\0');
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = char(i * i >> 8);
    EXPECT_TRUE(base64Decode(base64Encode(bytes)) == bytes);
}

TEST(Base64, AcceptsWhatPeersSend) {
    EXPECT_EQ(base64Decode("-__-AA"), "\xFB\xFF\xFE\0"s);
    EXPECT_EQ(base64Decode("Zm9v\r\nYg=\n=\n"), "foob");
}

TEST(Base64, RefusesOthers) {
    for (const char* text : {"Z", "Zm9vY", "Zg==Zg==", "Zm9*", "Zm9\xC3", "===="})
        EXPECT_EQ(base64Decode(text), "") << text;
}
