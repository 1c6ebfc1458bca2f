#include "config/site_settings.h"

#include <gtest/gtest.h>

TEST(SiteSettings, areATableWithDefaults) {
    EXPECT_EQ(getSiteSetting("PRODUCT", "none"), "none");
    setSiteSetting("PRODUCT", "a");
    setSiteSetting("PRODUCT", "b");
    setSiteSetting("COMPANY", "");
    EXPECT_EQ(getSiteSetting("PRODUCT", "none"), "b");
    EXPECT_EQ(getSiteSetting("COMPANY", "none"), "") << "an empty setting is one";
    clearSiteSettings();
    EXPECT_EQ(getSiteSetting("PRODUCT"), "");
}
