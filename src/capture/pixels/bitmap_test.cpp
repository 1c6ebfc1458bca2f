#include "capture/pixels/bitmap.h"

#include <gmock/gmock.h>

#include <thread>

#include "capture/pixels/testing.h"
#include "log/testing.h"

namespace nspw {
namespace {

using testing::Each;
using testing::ElementsAre;

// 100 * y + x everywhere.
std::unique_ptr<BitmapBuffer> numbered(Size size, int scale = 100, unsigned flags = 0) {
    auto bitmap = std::make_unique<BitmapBuffer>(formats::xrgb32, size, scale, flags);
    paint(*bitmap, [](int x, int y) { return uint32_t(100 * y + x); });
    return bitmap;
}

TEST(Bitmap, getsNewPixelsWhenSomethingChanges) {
    BitmapBuffer bitmap(formats::xrgb32, {3, 2}, 150);
    bitmap.fill(1);
    EXPECT_FALSE(bitmap.Resize({3, 2}, formats::argb32));
    EXPECT_THAT(pixelsOf(bitmap), testing::AllOf(testing::SizeIs(4 * 3), Each(0x01010101)));
    EXPECT_TRUE(bitmap.setSize({3, 3}));
    EXPECT_THAT(pixelsOf(bitmap), Each(0));

    EXPECT_TRUE(bitmap.Resize({3, 3}, {.bitsPerPixel = 4, .depth = 4}));
    EXPECT_EQ(bitmap.format(), formats::rgb332);
    bitmap.lockFormat();
    bitmap.Resize({5, 5}, formats::xrgb32);
    EXPECT_EQ(bitmap.format(), formats::rgb332);
}

TEST(Bitmap, refusesMoreThan32BitsOfBytes) {
    const tavlo::TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\nannouncements=0\ninclude_prefix=0\ncategory.ALL=Error\n");
    const auto bitmap = numbered({2, 1});
    EXPECT_FALSE(bitmap->Resize({65535, 65535}, formats::xrgb32));
    EXPECT_EQ(bitmap->size(), Size(2, 1));
    EXPECT_THAT(log.lines(),
                ElementsAre("BitmapBuffer::Resize: rejected 65535x65535 @ 4 bpp (scale 100) — "
                            "size=17179344900 bytes exceeds unsigned-int capacity"));
}

TEST(Bitmap, movesWithinItself) {
    struct Case {
        Rectangle from;
        Point to;
        std::vector<uint32_t> expected;
    };
    const Case cases[] = {
        {{0, 0, 2, 3}, {0, 1}, {0, 1, 0, 1, 100, 101}},
        {{0, 1, 2, 2}, {0, 0}, {100, 101, 200, 201, 200, 201}},
        {{0, 0, 1, 3}, {1, 0}, {0, 0, 100, 100, 200, 200}},
    };
    for (const auto& [from, to, expected] : cases) {
        const auto bitmap = numbered({2, 3});
        EXPECT_GT(bitmap->blitUnscaled(*bitmap, from, to), 0);
        EXPECT_EQ(pixelsOf(*bitmap), expected) << "to " << to.x << "," << to.y;
    }

    // Also when it grows meanwhile.
    const auto bitmap = numbered({40, 40}), copy = numbered({40, 40});
    copy->blit(*bitmap, {0, 0, 20, 20}, {0, 0, 40, 40});
    EXPECT_EQ(copy->blit(*copy, {0, 0, 20, 20}, {0, 0, 40, 40}), 1);
    EXPECT_EQ(pixelsOf(*copy), pixelsOf(*bitmap));
}

TEST(Bitmap, leavesOutWhatLiesOutside) {
    const auto source = numbered({20, 1});
    BitmapBuffer target(formats::xrgb32, {4, 1});
    source->blitUnscaled(target, {10, 0, 20, 1}, {-5, 0});
    EXPECT_THAT(pixelsOf(target), ElementsAre(15, 16, 17, 18));

    // Nothing is stretched to fill the rest.
    target.fill(0);
    source->blitUnscaled(target, {18, 0, 4, 1}, {0, 0});
    EXPECT_THAT(pixelsOf(target), ElementsAre(18, 19, 0, 0));
    EXPECT_EQ(source->blitUnscaled(target, {20, 0, 4, 1}, {0, 0}), 0);
}

TEST(Bitmap, turnsWhatIsStoredUpsideDown) {
    const auto source = numbered({1, 3});
    BitmapBuffer target(formats::xrgb32, {1, 3}, 100, BitmapBuffer::BottomUp);
    EXPECT_EQ(source->blitUnscaled(target, source->rectangle(), {}), 3);
    EXPECT_THAT(pixelsOf(target), ElementsAre(0, 100, 200));
    uint32_t first;
    std::memcpy(&first, target.pixels().row(2), 4);
    EXPECT_EQ(first, 200U);
}

TEST(Bitmap, sharesPixelsUntilItIsResized) {
    const auto lender = numbered({4, 4}, 150);
    BitmapBuffer borrower(200);
    borrower.assignBitmap(*lender);
    EXPECT_EQ(borrower.scale(), 150);
    EXPECT_EQ(pixelsOf(borrower), pixelsOf(*lender));

    const auto before = pixelsOf(*lender);
    borrower.setSize({100, 100});
    borrower.fill(1);
    EXPECT_EQ(pixelsOf(*lender), before);
}

TEST(Bitmap, takesBytesOnlyWhenThereAreEnough) {
    Buffer bytes;
    bytes.allocate(3 * 10 + 8);
    bytes.data()[32] = 7;
    BitmapBuffer bitmap;
    bitmap.assignBuffer(bytes, formats::xrgb32, {2, 4}, 10);
    EXPECT_THAT(pixelsOf(bitmap), ElementsAre(0, 0, 0, 0, 0, 0, 7 << 16, 0));

    for (const auto& [size, stride] : {std::pair(Size(2, 5), 10U), std::pair(Size(2, 4), 11U),
                                       std::pair(Size(3, 2), 10U), std::pair(Size(2, 2), ~0U)}) {
        bitmap.assignBuffer(bytes, formats::xrgb32, size, stride);
        EXPECT_TRUE(bitmap.pixels().isEmpty()) << size.height << " rows, stride " << stride;
    }

    const auto target = numbered({2, 2});
    EXPECT_EQ(target->writeBuffer(bytes, {1, 1}, {1, 0}), 1);
    EXPECT_THAT(pixelsOf(*target), ElementsAre(0, 0, 100, 101));
    EXPECT_EQ(target->writeBuffer(bytes, {100, 100}, {}), 0);
}

TEST(BitmapView, showsAPartOfItsParent) {
    const auto parent = numbered({4, 4});
    BitmapBuffer view;
    view.setView(*parent, {-2, 1, 4, 9});
    EXPECT_THAT(pixelsOf(view), ElementsAre(100, 101, 200, 201, 300, 301));
    view.fill(0);
    EXPECT_EQ(pixelAt(*parent, 2, 1), 102U);
    EXPECT_EQ(pixelAt(*parent, 1, 1), 0U);

    view.setSize({1, 1});
    EXPECT_THAT(pixelsOf(view), ElementsAre(0));
    view.setView(*parent, {4, 0, 4, 4});
    EXPECT_TRUE(view.pixels().isEmpty());

    view.clear();
    EXPECT_TRUE(view.setSize({9, 9}));
    EXPECT_THAT(pixelsOf(view), testing::SizeIs(81));
}

TEST(Bitmap, blackensRegionsAtEveryScale) {
    BitmapBuffer bitmap(formats::rgb332, {4, 2}, 150);
    bitmap.fill(1);
    Region region(Rectangle(-5, 0, 7, 1));
    region.unite(Rectangle(2, 1, 50, 50));
    EXPECT_EQ(bitmap.clearRegion(region), 2);
    EXPECT_THAT(pixelsOf(bitmap), ElementsAre(0, 0, 0, 1, 1, 1,  //
                                              1, 1, 1, 0, 0, 0,  //
                                              1, 1, 1, 1, 1, 1));
}

// Fails by hanging, or under the thread sanitizer.
TEST(Bitmap, canBeCopiedBothWaysAtOnceWhileItChanges) {
    BitmapBuffer one(formats::xrgb32, {20, 20}), other(formats::rgb565, {20, 20});
    const auto work = [](BitmapBuffer& from, BitmapBuffer& to) {
        for (uint16_t i = 0; i < 500; ++i) {
            from.blit(to, from.rectangle(), to.rectangle());
            from.setSize({uint16_t(1 + i % 20), 20});
        }
    };
    std::thread thread(work, std::ref(one), std::ref(other));
    work(other, one);
    thread.join();
}

}  // namespace
}  // namespace nspw
