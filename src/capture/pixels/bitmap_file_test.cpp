#include "capture/pixels/bitmap_file.h"

#include <gtest/gtest.h>

#include "capture/pixels/testing.h"
#include "text/hex.h"

namespace nspw {
namespace {

std::string bytes(const std::string& file, size_t at, size_t count) {
    return toHex(file.substr(at, count));
}

TEST(BitmapFile, holdsAThumbnail) {
    BitmapBuffer bitmap(formats::rgb565, {60, 45}, 100, BitmapBuffer::AlignedRows);
    paint(bitmap, [](int x, int y) { return x < 30 ? uint32_t(y) : 0xF800; });
    const std::string file = writeBitmapFile(bitmap);
    ASSERT_EQ(file.size(), 5466U);
    EXPECT_EQ(bytes(file, 0, 14),
              "424d"
              "5a150000"
              "00000000"
              "42000000");
    EXPECT_EQ(bytes(file, 14, 40),
              "28000000"
              "3c000000"
              "2d000000"
              "0100"
              "1000"
              "03000000"
              "18150000"
              "00000000000000000000000000000000");
    EXPECT_EQ(bytes(file, 54, 12),
              "00f80000"
              "e0070000"
              "1f000000");
    EXPECT_EQ(bytes(file, 66, 2), "2c00");
    EXPECT_EQ(bytes(file, file.size() - 120, 2), "0000");
    EXPECT_EQ(bytes(file, file.size() - 2, 2), "00f8");
}

TEST(BitmapFile, padsRowsAndLosesAnOddColumn) {
    constexpr PixelFormat rgb24 = {.bitsPerPixel = 24, .depth = 24};
    BitmapBuffer bitmap(rgb24, {3, 2}, 100, BitmapBuffer::BottomUp);
    paint(bitmap, [](int x, int y) { return uint32_t(16 * y + x); });
    const std::string file = writeBitmapFile(bitmap);
    EXPECT_EQ(bytes(file, 18, 8),
              "02000000"
              "02000000");
    EXPECT_EQ(bytes(file, 54, 100),
              "100000"
              "110000"
              "0000"
              "000000"
              "010000"
              "0000");
}

TEST(BitmapFile, tellsTheColoursOf8Bits) {
    const std::string file = writeBitmapFile(BitmapBuffer(formats::rgb332, {2, 1}));
    EXPECT_EQ(file.size(), 14U + 40 + 1024 + 4);
    EXPECT_EQ(bytes(file, 54 + 4 * 0xFF, 4), "ffffff00");
    EXPECT_EQ(bytes(file, 54 + 4 * 0b010'001'10, 4), "aa244900");
}

TEST(BitmapFile, isEmptyWithoutAPicture) {
    constexpr PixelFormat grey2 = {.bitsPerPixel = 2, .depth = 8, .grey = true};
    EXPECT_EQ(writeBitmapFile(BitmapBuffer()), "");
    EXPECT_EQ(writeBitmapFile(BitmapBuffer(formats::rgb565, {1, 5})), "");
    EXPECT_EQ(writeBitmapFile(BitmapBuffer(formats::yuv420, {8, 8})), "");
    EXPECT_EQ(writeBitmapFile(BitmapBuffer(grey2, {8, 8})), "");
}

}  // namespace
}  // namespace nspw
