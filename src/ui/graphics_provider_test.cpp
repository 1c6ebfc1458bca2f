#include "ui/graphics_provider.h"

#include <gtest/gtest.h>

#include "ui/testing.h"

namespace {

TEST(GraphicsProvider, hasAllPictures) {
    TestApplication application;
    GraphicsProvider& graphics = HarlApplication::graphics();
    for (const bool dark : {false, true}) {
        graphics.setDarkMode(dark);
        for (int icon = 1; icon <= int(GraphicsProvider::Icon::Survey); ++icon) {
            const QList<QSize> sizes = graphics.icon(GraphicsProvider::Icon(icon)).availableSizes();
            EXPECT_TRUE(sizes.contains({16, 16}) && sizes.contains({256, 256})) << icon;
        }
        QMovie& spinner = graphics.findMovie(GraphicsProvider::Movie::LargeSpinner);
        EXPECT_EQ(spinner.state(), QMovie::Running);
        EXPECT_GT(spinner.frameCount(), 1);
        EXPECT_EQ(&spinner, &graphics.findMovie(GraphicsProvider::Movie::LargeSpinner));
    }
    EXPECT_TRUE(graphics.icon(GraphicsProvider::Icon(99)).isNull());
}

}  // namespace
