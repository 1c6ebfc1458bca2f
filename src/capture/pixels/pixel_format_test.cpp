#include "capture/pixels/pixel_format.h"

#include <gtest/gtest.h>

namespace nspw {
namespace {

TEST(PixelFormat, isEqualWhenPixelsCanBeCopied) {
    EXPECT_EQ(formats::argb32, formats::xrgb32);
    EXPECT_NE(formats::yuv420, formats::yuv444);
    PixelFormat grey = formats::yuv420;
    grey.grey = true;
    EXPECT_NE(grey, formats::yuv420);
    constexpr PixelFormat bit = {.bitsPerPixel = 1, .depth = 1};
    constexpr PixelFormat yuvBit = {.bitsPerPixel = 1, .depth = 1, .yuvKind = PixelFormat::I420};
    EXPECT_EQ(bit, yuvBit);
}

TEST(PixelFormat, isWhatTheSystemSays) {
    EXPECT_EQ(pixelFormatOfBitmap(32), formats::xrgb32);
    EXPECT_EQ(pixelFormatOfBitmap(4), formats::rgb332);
    EXPECT_EQ(pixelFormatOfBitmap(16, ColourMasks{0xF800, 0x07E0, 0x001F}), formats::rgb565);

    const PixelFormat usual16 = pixelFormatOfBitmap(16);
    EXPECT_EQ(usual16.colourMask(), 0x7FFFU);
    EXPECT_EQ(usual16.redShift, 10);
    EXPECT_EQ(usual16.alpha().mask(), 0x8000U);
}

}  // namespace
}  // namespace nspw
