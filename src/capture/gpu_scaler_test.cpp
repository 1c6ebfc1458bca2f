#include "capture/gpu_scaler.h"

#include <gtest/gtest.h>

#include <cstring>

#include "capture/testing.h"
#include "capture/video_frame.h"
#include "log/config.h"

namespace {

using host::Rotation;
using host::Texture;

class GpuScaler : public testing::Test {
protected:
    static Texture filled(int width, int height, uint32_t colour, int format = Texture::Bgra) {
        Texture texture(width, height, format);
        for (size_t i = 0; i < texture.bytes.size(); i += 4)
            std::memcpy(&texture.bytes[i], &colour, 4);
        return texture;
    }
    static uint32_t pixel(const Texture& texture, int x, int y) {
        uint32_t colour;
        std::memcpy(&colour, &texture.bytes[size_t(y * texture.stride() + x * 4)], 4);
        return colour;
    }

    std::shared_ptr<nspw::QuickDevice> device = std::make_shared<nspw::QuickDevice>();
    std::shared_ptr<nspw::ImageScalerD3D> scaler = nspw::makeScaler(device);
};

TEST_F(GpuScaler, KeepsOneColourAtAnySize) {
    for (const int size : {1, 2, 3, 8, 33, 100}) {
        Texture to(size, 20, Texture::Bgra);
        ASSERT_TRUE(scaler->scale(filled(50, 20, 0xFF3366CC), to));
        for (int i = 0; i < to.width * to.height; ++i)
            EXPECT_EQ(pixel(to, i % to.width, i / to.width), 0xFF3366CC) << size;
    }
    // Where even the mirrored row is too short there is nothing.
    Texture to(1, 1, Texture::Bgra);
    ASSERT_TRUE(scaler->scale(filled(1, 1, 0xFFFFFFFF), to));
}

TEST_F(GpuScaler, KeepsEdgesSharp) {
    Texture from = filled(64, 2, 0xFF000000);
    for (int x = 32; x < 64; ++x) {
        for (const int y : {0, 1})
            std::memset(&from.bytes[size_t(y * from.stride() + x * 4)], 0xFF, 4);
    }
    Texture to(32, 2, Texture::Bgra);
    scaler->scale(from, to);
    EXPECT_EQ(pixel(to, 5, 0), 0xFF000000);
    EXPECT_EQ(pixel(to, 26, 0), 0xFFFFFFFF);
    EXPECT_LT(pixel(to, 15, 0) & 0xFF, 0x40);
    EXPECT_GT(pixel(to, 16, 0) & 0xFF, 0xC0);
}

TEST_F(GpuScaler, ConvertsToYuv) {
    Texture y(2, 2, Texture::OneByte), u(1, 1, Texture::OneByte), v(1, 1, Texture::OneByte);
    const auto convert = [&](uint32_t colour) {
        EXPECT_TRUE(scaler->convertBGRAtoI420(filled(2, 2, colour), y, u, v));
        return std::array{y.bytes[3], u.bytes[0], v.bytes[0]};
    };
    EXPECT_EQ(convert(0xFFFFFFFF), (std::array<uint8_t, 3>{235, 128, 128}));
    EXPECT_EQ(convert(0xFF000000), (std::array<uint8_t, 3>{16, 128, 128}));
    EXPECT_EQ(convert(0xFFFF0000), (std::array<uint8_t, 3>{63, 102, 240}));

    const tavlo::Capture log(tavlo::Category::NSPW);
    EXPECT_FALSE(scaler->convertBGRAtoI420(filled(3, 2, 0), y, u, v));
    EXPECT_TRUE(log.contains("requires even dimensions (got 3x2)"));
}

TEST_F(GpuScaler, TurnsPictures) {
    Texture from = filled(3, 2, 0xFF000000);
    from.bytes[0] = 0xFF;  // blue in the upper left corner
    const auto blueAt = [&](Rotation rotation, int x, int y, bool isTurned) {
        Texture to(isTurned ? 2 : 3, isTurned ? 3 : 2, Texture::Rgba);
        return scaler->rotate(from, to, rotation) && pixel(to, x, y) == 0xFFFF0000;
    };
    EXPECT_TRUE(blueAt(Rotation::None, 0, 0, false));
    EXPECT_TRUE(blueAt(Rotation::By90, 1, 0, true));
    EXPECT_TRUE(blueAt(Rotation::By180, 2, 1, false));
    EXPECT_TRUE(blueAt(Rotation::By270, 0, 2, true));
    const tavlo::Capture log(tavlo::Category::NSPW);
    EXPECT_FALSE(blueAt(Rotation::By90, 0, 0, false));
    EXPECT_TRUE(log.contains("size mismatch src=3x2 mode=1 expected dst=2x3 got 3x2"));
}

TEST_F(GpuScaler, ReadsFramesBack) {
    const auto mutex = std::make_shared<std::recursive_mutex>();
    namespace formats = nspw::formats;
    // A rotated frame, whose bytes are in the other order: all red.
    nspw::VideoFrameD3D frame(std::make_shared<Texture>(filled(64, 32, 0xFF0000FF, Texture::Rgba)),
                              scaler, mutex);
    const auto packed = frame.toBitmap(formats::xrgb32);
    uint32_t colour;
    std::memcpy(&colour, packed->pixels().row(3), 4);
    EXPECT_EQ(colour, 0xFFFF0000);

    const auto small = frame.toBitmap(formats::yuv420, {32, 16});
    EXPECT_EQ(small->size(), (nspw::Size{32, 16}));
    EXPECT_EQ(small->pixels().planes()[0].row(1)[3], 63);
    EXPECT_EQ(small->pixels().planes()[2].row(0)[1], 240);
    // Odd sizes take the way over the processor, with its colours and the frame's own size.
    const auto odd = frame.toBitmap(formats::yuv420, {3, 2});
    EXPECT_EQ(odd->size(), (nspw::Size{64, 32}));
    EXPECT_NEAR(odd->pixels().planes()[0].row(0)[0], 82, 1);
    EXPECT_EQ(frame.toBitmap(formats::yuv444)->format().yuvKind, nspw::PixelFormat::I444);
}

}  // namespace
