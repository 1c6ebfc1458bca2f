#include "platform/guid.h"

#include <gtest/gtest.h>

#include <stdexcept>

TEST(Guid, HasThreeTexts) {
    const CGuid guid = CGuid::fromString("00112233-4455-6677-8899-aabbccddeeff");
    EXPECT_EQ(guid.bytes()[1], 0x11);
    EXPECT_EQ(guid.toString(), "00112233-4455-6677-8899-aabbccddeeff");
    EXPECT_EQ(guid.toDigits(), "00112233445566778899aabbccddeeff");
    EXPECT_EQ(guid.toStringSwapped(), "33221100-5544-7766-8899-aabbccddeeff");

    EXPECT_EQ(CGuid::fromBytes(guid.bytes().data(), 16), guid);
    EXPECT_EQ(CGuid::fromBytes(guid.bytes().data(), 16, true).toString(), guid.toStringSwapped());
    EXPECT_THROW(CGuid::fromBytes(guid.bytes().data(), 15), std::runtime_error);
    EXPECT_THROW(CGuid::fromBytes(nullptr, 16), std::runtime_error);

    for (const char* text :
         {"00112233445566778899AABBCCDDEEFF", "{00112233-4455-6677-8899-AABBCCDDEEFF}"})
        EXPECT_EQ(CGuid::fromString(text), guid);
}

TEST(Guid, RefusesOtherTexts) {
    for (std::string text :
         {"", "{", "0011", "{00112233-4455-6677-8899-aabbccddeeff",
          "00112233-4455-6677-8899-aabbccddeeff ", "00112233-44556677-8899-aabbccddeeff",
          "0011223g-4455-6677-8899-aabbccddeeff"}) {
        try {
            CGuid::fromString(text);
            ADD_FAILURE() << text;
        } catch (const std::runtime_error& error) {
            EXPECT_TRUE(std::string(error.what()).ends_with(" -- " + text)) << error.what();
        }
    }
}

TEST(Guid, ComparesBytesAndGeneratesRandomOnes) {
    EXPECT_TRUE(CGuid().isNull());
    EXPECT_LT(CGuid::fromString("7f000000000000000000000000000000"),
              CGuid::fromString("80000000000000000000000000000000"));

    const CGuid guid = CGuid::generate();
    EXPECT_NE(guid, CGuid::generate());
    EXPECT_EQ(guid.bytes()[6] >> 4, 4);
    EXPECT_EQ(guid.bytes()[8] >> 6, 2);
}
