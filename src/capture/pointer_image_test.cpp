#include "capture/pointer_image.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

namespace {

using nspw::BitmapBuffer;
using nspw::PointerImage;
using nspw::Rectangle;
namespace formats = nspw::formats;

uint32_t pixelOf(const BitmapBuffer& bitmap, int x, int y) {
    uint32_t pixel = 0;
    std::memcpy(&pixel, bitmap.pixels().row(y) + x * bitmap.format().bytesPerPixel(),
                size_t(bitmap.format().bytesPerPixel()));
    return pixel;
}

std::shared_ptr<PointerImage> dot(uint32_t colour, int size = 1) {
    return nspw::pointerImageOfCursor(
        {.picture = {size, size, std::vector<uint32_t>(size_t(size * size), colour)}});
}

TEST(PointerImage, OutlinesWhatInvertsTheScreen) {
    host::Cursor cursor;
    cursor.picture = {32, 32, std::vector<uint32_t>(32 * 32)};
    cursor.mask.assign(32 * 32, true);
    cursor.picture.pixels[10 * 32 + 10] = 0xFFFFFF;
    cursor.picture.pixels[0] = 0xFF0000;
    cursor.mask[0] = false;
    cursor.hotX = 10;
    cursor.hotY = 11;

    const auto image = nspw::pointerImageOfCursor(cursor);
    EXPECT_EQ(image->hotspot, (nspw::Point{10, 11}));
    EXPECT_EQ(pixelOf(*image, 10, 10), 0xFF000000);
    for (const auto& [x, y] : {std::pair(9, 10), {11, 10}, {10, 9}, {10, 11}})
        EXPECT_EQ(pixelOf(*image, x, y), 0xFFFFFFFF);
    EXPECT_EQ(pixelOf(*image, 9, 9), 0);
    EXPECT_EQ(pixelOf(*image, 0, 0), 0xFFFF0000);
}

TEST(PointerImage, TakesTheHotSpotAlong) {
    const auto image = dot(0xFF102030);
    image->hotspot = {3, 4};
    PointerImage copy;
    copy.assignBitmap(*image);
    EXPECT_EQ(copy.hotspot, (nspw::Point{3, 4}));
    copy.assignBitmap(BitmapBuffer(formats::argb32, {1, 1}));
    EXPECT_EQ(copy.hotspot, nspw::Point());
}

// It takes over any bitmap, with its format and scale.
TEST(PointerImage, DrawsWhatItWasGiven) {
    BitmapBuffer given(formats::rgb332, {3, 3}, 50);
    given.fill(0xE0);
    PointerImage image;
    image.assignBitmap(given);
    BitmapBuffer target(formats::xrgb32, {3, 3});
    EXPECT_EQ(image.blitUnscaled(target, image.rectangle(), {}), 3);
    EXPECT_EQ(pixelOf(target, 2, 2), 0xFFFC0000);
    // Nor does a place beyond all coordinates come round to the other side.
    target.fill(0);
    EXPECT_EQ(image.blitUnscaled(target, {-32768, 0, 65535, 3}, {32767, 0}), 0);
    EXPECT_EQ(pixelOf(target, 0, 0), 0);
}

TEST(PointerImage, IsEmptyForACursorThatMakesNoSense) {
    EXPECT_TRUE(nspw::pointerImageOfCursor({})->size().isEmpty());
    EXPECT_TRUE(nspw::pointerImageOfCursor({.picture = {5, 5, {1, 2, 3}}})->size().isEmpty());
}

TEST(PointerImage, IsBlendedIntoWhatLiesBelow) {
    BitmapBuffer white(formats::xrgb32, {4, 4});
    white.fill(0xFF);
    const auto image = dot(0x80000000);
    EXPECT_EQ(image->blitUnscaled(white, image->rectangle(), {1, 1}), 1);
    EXPECT_EQ(pixelOf(white, 1, 1), 0xFF808080);
    EXPECT_EQ(pixelOf(white, 2, 1), 0xFFFFFFFF);

    // Colours are stored as seen through the alpha, and so weighed twice.
    BitmapBuffer black(formats::xrgb32, {4, 4});
    const auto grey = dot(0x80FFFFFF);
    EXPECT_EQ(pixelOf(*grey, 0, 0), 0x80808080);
    grey->blitUnscaled(black, grey->rectangle(), {});
    EXPECT_EQ(pixelOf(black, 0, 0), 0xFF404040);

    // To another pointer image it is only copied.
    PointerImage copy;
    copy.Resize({1, 1}, formats::rgb565);
    EXPECT_EQ(copy.format().bitsPerPixel, 32);
    grey->blitUnscaled(copy, grey->rectangle(), {});
    EXPECT_EQ(pixelOf(copy, 0, 0), 0x80808080);
}

TEST(PointerImage, IsDrawnOnEveryFormatAndCutAtTheEdges) {
    BitmapBuffer screen(formats::rgb565, {4, 4});
    const auto image = dot(0xFFFFFFFF, 3);
    for (const nspw::Point corner : {nspw::Point{-2, -2}, {3, -2}, {-2, 3}, {3, 3}})
        EXPECT_GT(image->blitUnscaled(screen, image->rectangle(), corner), 0);
    EXPECT_EQ(image->blitUnscaled(screen, image->rectangle(), {4, 0}), 0);
    EXPECT_EQ(image->blitUnscaled(screen, image->rectangle(), {-3, 0}), 0);
    for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 4; ++x)
            EXPECT_EQ(pixelOf(screen, x, y), x % 3 == 0 && y % 3 == 0 ? 0xFFFF : 0);
    }
    EXPECT_GT(image->blit(screen, image->rectangle(), {2, 2, 6, 6}), 0);
    EXPECT_EQ(pixelOf(screen, 2, 2), 0xFFFF);
    EXPECT_EQ(pixelOf(screen, 1, 2), 0);
}

}  // namespace
