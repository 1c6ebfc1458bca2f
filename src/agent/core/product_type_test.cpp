#include "agent/core/product_type.h"

#include <gtest/gtest.h>

#include "config/site_settings.h"

namespace {

TEST(ProductType, comesFromTheSite) {
    setSiteSetting("PRODUCT", "tolvane");
    EXPECT_EQ(getProductType(), ProductType::Tolvane);
    setSiteSetting("PRODUCT", "zask");
    EXPECT_EQ(getProductType(), ProductType::Zask);
    setSiteSetting("PRODUCT", "Zask");
    EXPECT_EXIT(getProductType(), testing::ExitedWithCode(0), "");
}

}  // namespace
