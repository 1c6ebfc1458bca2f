#include "capture/pixels/bitmap_yuv.h"

#include <gtest/gtest.h>

#include "capture/pixels/testing.h"

namespace nspw {
namespace {

constexpr auto greyYuv = [] {
    auto format = formats::yuv420;
    format.grey = true;
    return format;
}();

std::unique_ptr<BitmapBufferYUV> yuv(const PixelFormat& format, Size size, int scale = 100) {
    auto bitmap = std::make_unique<BitmapBufferYUV>(scale);
    bitmap->Resize(size, format);
    return bitmap;
}

std::array<int, 3> samplesAt(const BitmapBuffer& bitmap, int x, int y) {
    const PixelBlock pixel = bitmap.pixels().part(x, y, 1, 1);
    return {*pixel.planes()[0].data, *pixel.planes()[1].data, *pixel.planes()[2].data};
}

// Where the luma is 1.
Rectangle markedArea(const BitmapBuffer& bitmap) {
    Region region;
    const PixelBlock block = bitmap.pixels();
    for (int y = 0; y < block.height(); ++y) {
        for (int x = 0; x < block.width(); ++x) {
            if (block.row(y)[x] == 1)
                region.unite(Rectangle(int16_t(x), int16_t(y), 1, 1));
        }
    }
    return region.boundingBox();
}

TEST(BitmapYuv, hasPlanesOfGrey) {
    BitmapBufferYUV bitmap;
    EXPECT_EQ(bitmap.format(), formats::yuv420);
    EXPECT_FALSE(bitmap.Resize({8, 8}, formats::xrgb32));
    EXPECT_TRUE(bitmap.Resize({8, 8}, greyYuv));
    EXPECT_TRUE(bitmap.Resize({101, 51}, formats::yuv420));
    EXPECT_EQ(bitmap.byteLength(), 11264U);
    const PixelBlock block = bitmap.pixels();
    EXPECT_EQ(block.planes()[0].stride, 112);
    EXPECT_EQ(block.planes()[1].stride, 64);
    EXPECT_EQ(samplesAt(bitmap, 100, 50), (std::array{128, 128, 128}));

    BitmapBuffer view;
    view.setView(bitmap, bitmap.rectangle());
    EXPECT_TRUE(view.pixels().isEmpty());
}

TEST(BitmapYuv, copiesWholeSamplesOfChroma) {
    struct Case {
        int scale;
        Rectangle from;
        Rectangle expected;
    };
    const Case cases[] = {
        {100, {3, 3, 5, 5}, {2, 2, 6, 6}},
        {50, {1, 1, 3, 3}, {0, 0, 2, 2}},
        // The last sample's other half isn't in the picture.
        {100, {90, 90, 50, 50}, {90, 90, 11, 11}},
        {125, {0, 0, 101, 101}, {0, 0, 126, 126}},
    };
    for (const auto& [scale, from, expected] : cases) {
        const auto source = yuv(formats::yuv420, {101, 101}, scale);
        const auto target = yuv(formats::yuv420, {101, 101}, scale);
        source->fill(1);
        EXPECT_GT(source->blitUnscaled(*target, from, from.origin()), 0);
        EXPECT_EQ(markedArea(*target), expected) << "at " << scale;
    }
}

TEST(BitmapYuv, isClearedToBlack) {
    const auto bitmap = yuv(formats::yuv420, {7, 7});
    EXPECT_EQ(bitmap->clearRectangle({5, 5, 9, 9}), 2);
    EXPECT_EQ(samplesAt(*bitmap, 6, 6), (std::array{16, 128, 128}));
    EXPECT_EQ(samplesAt(*bitmap, 3, 6), (std::array{128, 128, 128}));
}

TEST(BitmapYuv, staysGreyWhenItIsToBe) {
    BitmapBuffer red(formats::xrgb32, {5, 5});
    paint(red, [](int, int) { return 0xFF0000; });
    const auto colourful = yuv(formats::yuv420, {5, 5}), grey = yuv(greyYuv, {5, 5});
    EXPECT_EQ(red.blitUnscaled(*colourful, red.rectangle(), {}), 5);
    EXPECT_EQ(red.blitUnscaled(*grey, red.rectangle(), {}), 5);
    EXPECT_NEAR(samplesAt(*colourful, 4, 4)[2], 240, 1);
    EXPECT_EQ(samplesAt(*grey, 4, 4), (std::array{samplesAt(*colourful, 4, 4)[0], 128, 128}));
}

}  // namespace
}  // namespace nspw
