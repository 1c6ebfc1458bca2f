#include "thin/wire_protocol.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "log/config.h"
#include "thin/testing.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

TEST(WireProtocol, writesAndReadsVariableInts) {
    const std::pair<uint32_t, const char*> cases[] = {
        {0, "00"},
        {127, "7F"},
        {128, "81 00"},
        {300, "82 2C"},
        {16384, "81 80 00"},
        {100000, "86 8D 20"},
        {4294967295, "8F FF FF FF 7F"},
    };
    for (const auto& [value, hex] : cases) {
        WireProtocolWriter out;
        out.writeVariableInt(value);
        const std::string bytes = out.takeBytes();
        EXPECT_EQ(spacedHex(bytes), hex);

        WireProtocolReader in(bytes);
        EXPECT_EQ(in.readVariableInt(), value);
        EXPECT_TRUE(in.isAtEnd());
    }
}

TEST(WireProtocol, tellsWhyAFieldCantBeRead) {
    const auto variableInt = [](WireProtocolReader& in) {
        return in.readVariableInt().has_value();
    };
    const auto string = [](WireProtocolReader& in) { return in.readString().has_value(); };
    const auto boolean = [](WireProtocolReader& in) { return in.readBool().has_value(); };
    const struct {
        const char* bytes;
        bool (*read)(WireProtocolReader&);
        const char* line;
    } cases[] = {
        {"", boolean, "Malformed protocol message: readU8"},
        {"81 82", variableInt, "Malformed protocol message: readU8"},
        {"FF FF FF FF FF 00", variableInt, "Malicious protocol message readVariableInt"},
        {"", string, "Malformed protocol message: readU8"},
        {"03 41 42", string, "Malformed protocol message: readBytes"},
        {"8F FF FF FF 7F 41", string, "Malformed protocol message: readBytes"},
    };
    for (const auto& [hex, read, line] : cases) {
        const tavlo::Capture log(tavlo::Category::NONE);
        const std::string bytes = fromSpacedHex(hex);
        WireProtocolReader in(bytes);
        EXPECT_FALSE(read(in));
        EXPECT_THAT(log.texts(), ElementsAre(line)) << hex;
    }
}

TEST(WireProtocol, hasBytesWithoutTheirNumber) {
    const tavlo::Capture log(tavlo::Category::NONE);
    WireProtocolWriter out;
    EXPECT_TRUE(out.writeBytes("abc"));
    EXPECT_FALSE(out.writeBytes(""));
    const std::string bytes = out.takeBytes();
    EXPECT_EQ(bytes, "abc");

    WireProtocolReader in(bytes);
    EXPECT_EQ(in.readBytes(1), "a");
    EXPECT_EQ(in.readBytes(3), std::nullopt);
    EXPECT_EQ(in.readBytes(0), "bc");
    EXPECT_EQ(in.readBytes(0), "");
    EXPECT_THAT(log.texts(), ElementsAre("Attempting to write invalid data",
                                         "Malformed protocol message: readBytes"));
}

// Only the length is looked at, so the text needn't exist.
TEST(WireProtocol, refusesATextThatIsTooLong) {
    const tavlo::Capture log(tavlo::Category::NONE);
    WireProtocolWriter out;
    EXPECT_FALSE(out.writeString({"", size_t(1) << 32}));
    EXPECT_THAT(out.takeBytes(), IsEmpty());
    EXPECT_THAT(log.texts(), ElementsAre("Overlong write detected"));
}

}  // namespace
