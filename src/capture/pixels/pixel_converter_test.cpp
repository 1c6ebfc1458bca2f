#include "capture/pixels/pixel_converter.h"

#include <gtest/gtest.h>

#include <cstring>

namespace nspw {
namespace {

constexpr PixelFormat rgb555 = {.bitsPerPixel = 16,
                                .depth = 15,
                                .redMax = 31,
                                .greenMax = 31,
                                .blueMax = 31,
                                .redShift = 10,
                                .greenShift = 5};
constexpr PixelFormat grey2 = {.bitsPerPixel = 2, .depth = 8, .grey = true};
constexpr PixelFormat onlyRed10 = {.bitsPerPixel = 32, .depth = 10, .redMax = 1023, .redShift = 20};

std::optional<uint32_t> converted(uint32_t pixel, const PixelFormat& from, const PixelFormat& to) {
    const TemporaryBlock source(from, 1, 1), target(to, 1, 1);
    std::memcpy((*source).row(0), &pixel, size_t(from.bytesPerPixel()));
    if (!convertBitmap(*source, *target))
        return {};
    uint32_t result = 0;
    std::memcpy(&result, (*target).row(0), size_t(to.bytesPerPixel()));
    return result;
}

TEST(PixelConverter, roundsAsEachPairDoes) {
    struct Case {
        uint32_t pixel;
        PixelFormat from, to;
        std::optional<uint32_t> expected;
    };
    const Case cases[] = {
        {0x00FFFFFF, formats::xrgb32, formats::rgb565, 0xFFFF},
        {0xFFFF, formats::rgb565, formats::xrgb32, 0xFFFFFFFF},
        {0x7FFF, rgb555, formats::xrgb32, 0xFFFFFFFF},
        {0xFFFF, formats::rgb565, rgb555, 0xFFFF},
        {0xFFFF, formats::rgb565, formats::rgb24, 0xF8FCF8},
        {0xFF, formats::rgb332, formats::xrgb32, 0xFFFCFCFF},
        {0x00E0A050, formats::xrgb32, formats::rgb332, 0b111'101'01},
        {2, grey2, formats::rgb332, 0b101'101'10},
        {0x0000FF00, formats::xrgb32, grey2, 2},
        {0xFFFF, formats::rgb565, grey2, 3},
        // The upper 8 bits of 10, and no colour where there is no channel.
        {0x2FF00000, onlyRed10, formats::xrgb32, 0xFFBF0000},
        {0x00BF7F3F, formats::xrgb32, onlyRed10, 0xEFEFFFFF},
        {0, formats::rgb24, formats::xrgb32, {}},
        {0, grey2, grey2, {}},
    };
    for (const auto& [pixel, from, to, expected] : cases) {
        EXPECT_EQ(converted(pixel, from, to), expected)
            << std::hex << pixel << " of " << int(from.bitsPerPixel) << " to "
            << int(to.bitsPerPixel);
    }
}

TEST(PixelConverter, knowsFourLevelsOfGrey) {
    EXPECT_EQ(greyLevelOf(0, 0, 0), 0);
    EXPECT_EQ(greyLevelOf(128, 128, 128), 84);
    EXPECT_EQ(greyLevelOf(0, 255, 0), 171);
    EXPECT_EQ(greyLevelOf(255, 255, 255), 255);
}

}  // namespace
}  // namespace nspw
