/*
 * Checks the arithmetic by the rectangles and bounding boxes that come out, with regions that are
 * combined with themselves, empty, or at the ends of the coordinates.
 */
#include "capture/pixels/region.h"

#include <gtest/gtest.h>

namespace nspw {
namespace {

using Rectangles = std::vector<Rectangle>;

TEST(Region, isMadeOfBands) {
    Region region(Rectangle(0, 0, 10, 10));
    region.unite(Rectangle(10, 0, 10, 10));
    EXPECT_EQ(region.rectangles(), Rectangles({{0, 0, 20, 10}}));

    const Region before = region;
    // Only the corner from (5, 5) on overlaps, so a band of full width stays above one that is 5
    // pixels wide.
    region.subtract(Rectangle(5, 5, 20, 10));
    EXPECT_EQ(region.rectangles(), Rectangles({{0, 0, 20, 5}, {0, 5, 5, 5}}));
    EXPECT_EQ(region.boundingBox(), Rectangle(0, 0, 20, 10));
    EXPECT_EQ(before.rectangles().size(), 1U);
}

TEST(Region, canMeetItself) {
    Region stairs;
    // No two of these squares touch, so none can be joined and the region has 1000 boxes.
    for (int i = 0; i < 1000; ++i)
        stairs.unite(Rectangle(i * 2, i * 2, 1, 1));
    const auto before = stairs.rectangles();
    stairs.intersect(stairs);
    stairs.unite(stairs);
    EXPECT_EQ(stairs.rectangles(), before);
    stairs.subtract(stairs);
    EXPECT_TRUE(stairs.isEmpty());
}

TEST(Region, canBeEmpty) {
    Region region(Rectangle(10, 20, 0, 5));
    EXPECT_TRUE(region.isEmpty());
    region.unite(Rectangle(1, 2, 3, 4));
    region.clear();
    EXPECT_TRUE(region.isEmpty());
    region.translate({5, 5});
    EXPECT_EQ(region.boundingBox(), Rectangle());
}

TEST(Region, endsWhereCoordinatesEnd) {
    Region region(Rectangle(30000, -32768, 65535, 65535));
    EXPECT_EQ(region.boundingBox(), Rectangle(30000, -32768, 2767, 65535));
    // The left edge goes from 30000 to -3. The lower one would go from 32767 to 64767 and is cut,
    // which leaves 32767 + 768 = 33535 rows.
    region.translate({-30003, 32000});
    EXPECT_EQ(region.boundingBox(), Rectangle(-3, -768, 2767, 33535));
    region.translate({-32768, 0});
    EXPECT_EQ(region.boundingBox(), Rectangle(-32768, -768, 2764, 33535));
}

}  // namespace
}  // namespace nspw
