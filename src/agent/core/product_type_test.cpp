#include "agent/core/product_type.h"

#include <gtest/gtest.h>

#include "config/testing.h"

namespace {

TEST(ProductType, comesFromTheSite) {
    TestSite site{{"PRODUCT", "tolvane"}};
    EXPECT_EQ(getProductType(), ProductType::Tolvane);
    site.set("PRODUCT", "zask");
    EXPECT_EQ(getProductType(), ProductType::Zask);
    site.set("PRODUCT", "Zask");
    EXPECT_EXIT(getProductType(), testing::ExitedWithCode(0), "");
}

}  // namespace
