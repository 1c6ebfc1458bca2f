#include "capture/pixels/frame_buffer.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include "capture/pixels/testing.h"

namespace nspw {
namespace {

using testing::Each;
using testing::ElementsAre;

class Watcher {
public:
    explicit Watcher(FrameBuffer& buffer) {
        buffer.eventSizeChanged.connect(&m_slots, [this](Size size, const PixelFormat& format) {
            m_seen.emplace_back(size.width, format.bitsPerPixel);
        });
    }
    std::vector<std::pair<int, int>> take() { return std::exchange(m_seen, {}); }

private:
    std::vector<std::pair<int, int>> m_seen;  // widths and bits per pixel
    signals::has_slots m_slots;
};

TEST(FrameBuffer, tellsItsSize) {
    FrameBuffer buffer;
    Watcher watcher(buffer);
    buffer.Resize({60, 45}, formats::rgb565);
    buffer.Resize({60, 45}, formats::rgb565);
    EXPECT_THAT(watcher.take(), ElementsAre(std::pair(60, 16)));

    buffer.lockFormat();
    buffer.Resize({30, 45}, formats::xrgb32);
    EXPECT_THAT(watcher.take(), ElementsAre(std::pair(30, 32)));
    EXPECT_EQ(buffer.format(), formats::rgb565);

    buffer.clear();
    buffer.clear();
    EXPECT_THAT(watcher.take(), ElementsAre(std::pair(0, 16)));
}

TEST(FrameBuffer, isEmptyWithoutMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "sanitizers need the memory themselves";
#endif
    FrameBuffer buffer;
    buffer.Resize({1, 1}, formats::xrgb32);
    Watcher watcher(buffer);
    rlimit limit;
    getrlimit(RLIMIT_AS, &limit);
    const rlimit little{1 << 30, limit.rlim_max};
    setrlimit(RLIMIT_AS, &little);
    EXPECT_FALSE(buffer.Resize({30000, 30000}, formats::xrgb32));
    setrlimit(RLIMIT_AS, &limit);
    EXPECT_THAT(watcher.take(), ElementsAre(std::pair(0, 32)));
}

TEST(FrameBuffer, canBeAView) {
    FrameBufferWin32 parent;
    parent.Resize({8, 8}, formats::xrgb32);
    {
        FrameBuffer view;
        Watcher watcher(view);
        view.setView(parent, {4, 4, 9, 9});
        view.setSize({2, 2});
        view.clear();
        EXPECT_THAT(watcher.take(),
                    ElementsAre(std::pair(4, 32), std::pair(2, 32), std::pair(0, 32)));
        view.setView(parent, {0, 0, 1, 1});
    }
    FrameBufferWin32 whole;
    whole.setView(parent, {0, 0, 4, 4});
    EXPECT_EQ(whole.size(), Size());
    whole.setView(parent, parent.rectangle());
    whole.fill(3);
    EXPECT_THAT(pixelsOf(parent), Each(0x03030303));
}

TEST(FrameBufferWin32, showsAllOfAScaledPicture) {
    FrameBufferWin32 screen, thumbnail;
    screen.Resize({1920, 1080}, formats::xrgb32);
    paint(screen, [](int x, int y) {
        return uint32_t((x < 960 ? 0xFF0000 : 0) | (y < 540 ? 0x00FF00 : 0));
    });
    thumbnail.Resize({60, 45}, formats::rgb565);
    EXPECT_EQ(screen.blit(thumbnail, {0, 0, 2000, 2000}, {0, 0, 60, 45}), 45);
    EXPECT_EQ(pixelAt(thumbnail, 0, 0), 0xFFE0U);
    EXPECT_EQ(pixelAt(thumbnail, 59, 0), 0x07E0U);
    EXPECT_EQ(pixelAt(thumbnail, 0, 44), 0xF800U);
    EXPECT_EQ(pixelAt(thumbnail, 59, 44), 0U);

    // What reaches over the edge is cut off, not squeezed.
    EXPECT_GT(screen.blit(thumbnail, screen.rectangle(), {0, 0, 120, 45}), 0);
    EXPECT_EQ(pixelAt(thumbnail, 57, 0), 0xFFE0U);
}

TEST(FrameBufferWin32, blendsWhatHasAlpha) {
    FrameBufferWin32 image;
    image.Resize({4, 1}, formats::argb32);
    const uint32_t pixels[] = {0x00000000, 0x80000000, 0x80808080, 0xFF102030};
    paint(image, [&](int x, int) { return pixels[x]; });

    for (const auto& format : {formats::xrgb32, formats::rgb565}) {
        FrameBufferWin32 target;
        target.Resize({4, 1}, format);
        target.fill(0xFF);
        EXPECT_EQ(image.blitUnscaled(target, image.rectangle(), {}), 1);
        BitmapBuffer shown(formats::xrgb32, {4, 1});
        target.blitUnscaled(shown, target.rectangle(), {});
        const auto greens = [&](int x) { return int(pixelAt(shown, x, 0) >> 8 & 0xFF); };
        EXPECT_EQ(greens(0), 255);
        EXPECT_NEAR(greens(1), 127, 4);
        EXPECT_NEAR(greens(2), 255, 4);
        EXPECT_NEAR(greens(3), 0x20, 4);
    }
}

}  // namespace
}  // namespace nspw
