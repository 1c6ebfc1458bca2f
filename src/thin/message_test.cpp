/*
 * Checks the framing of messages in both directions, and the names used in the log. Headers are
 * compared byte by byte, then read back with deframe(), which has to tell input that may still
 * become a message from input that never can.
 */
#include "thin/message.h"

#include <gtest/gtest.h>

#include "thin/testing.h"

namespace {

TEST(ThinProtocolMessage, hasAHeaderOfOneOfThreeForms) {
    // The first byte counts the header bytes after it. Then come type and size, but a request
    // starts with 01, its size and its number, and has its type last. A response adds flags and
    // extra, even when they are 0. The size 82 2C is 2 * 128 + 44 = 300.
    const struct {
        ThinProtocolMessage message;
        const char* header;
    } cases[] = {
        {{.type = thinControlPing, .payload = "12345678"}, "02 0B 08"},
        {{.type = thinHarlenAuthenticate, .flags = 7, .payload = std::string(300, 'x')},
         "08 01 82 2C 07 88 C0 80 65"},
        {{.type = thinResponse, .flags = 7, .extra = 1, .payload = "x"}, "04 02 01 07 01"},
        {{.type = thinResponse}, "04 02 00 00 00"},
    };
    for (const auto& [message, header] : cases) {
        EXPECT_EQ(spacedHex(message.packHeader()), header);

        // The text behind the message must be left in rest, untouched.
        const std::string bytes = message.packHeader() + message.payload + "next";
        std::string_view rest = bytes;
        ThinProtocolMessage received;
        ASSERT_EQ(deframe(rest, received), Deframed::Complete) << header;
        EXPECT_EQ(rest, "next");
        EXPECT_EQ(received.type, message.type);
        EXPECT_EQ(received.flags, message.flags);
        EXPECT_EQ(received.extra, message.extra);
        EXPECT_EQ(received.payload, message.payload);
    }
}

TEST(ThinProtocolMessage, tellsAnUnfinishedFrameFromABadOne) {
    using enum Deframed;
    const struct {
        const char* hex;
        Deframed result;
    } cases[] = {
        {"", Incomplete},
        {"02", Incomplete},
        {"02 0B", Incomplete},
        {"02 0B 02 41", Incomplete},
        {"05 0B 01 FF FF FF 41", Complete},  // a header with more than we know
        {"00", Malformed},
        {"01", Malformed},
        {"02 0B 81", Malformed},        // a number that goes on behind the header
        {"04 01 00 05 81", Malformed},  // a request without its type
        {"06 0B FF FF FF FF FF", Malformed},
        {"05 0B A0 80 80 00", Incomplete},  // 64 MiB
        {"05 0B A0 80 80 01", Malformed},   // a byte more
        {"06 0B 88 80 80 80 00", Malformed},
    };
    for (const auto& [hex, result] : cases) {
        const std::string bytes = fromSpacedHex(hex);
        std::string_view rest = bytes;
        ThinProtocolMessage message;
        EXPECT_EQ(deframe(rest, message), result) << hex;
        // Only a complete frame is taken from rest. The empty input is excepted, as its rest is
        // empty from the beginning.
        EXPECT_EQ(rest.empty(), result == Complete || bytes.empty()) << hex;
        // Header bytes behind the known fields are kept in more instead of failing the frame.
        EXPECT_EQ(message.more, result == Complete ? "\xFF\xFF\xFF" : "");
    }
}

TEST(ThinProtocolMessage, hasANameForTheLog) {
    EXPECT_STREQ(thinMessageTypeName(0), "thinFAST");
    // Numbers between and behind the known ones must give a text too, never a null pointer.
    EXPECT_STREQ(thinMessageTypeName(4), "unknown");
    EXPECT_STREQ(thinMessageTypeName(0x84), "thinCompressReset");
    EXPECT_STREQ(thinMessageTypeName(0x2000073), "thinPromptingCancelPrompt");
    EXPECT_STREQ(thinMessageTypeName(0x2000074), "unknown");

    EXPECT_STREQ(thinEnvironmentName(3), "unknown");
    EXPECT_STREQ(thinEnvironmentName(12), "ENV_WQC_CAP_SCREENSHARING");
    EXPECT_STREQ(thinEnvironmentName(82), "ENV_TIME_OFFSET");
}

}  // namespace
