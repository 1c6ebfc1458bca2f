/*
 * Checks how spelling and byte values decide which stored text is found.
 */
#include "laspio/properties.h"

#include <gtest/gtest.h>

namespace {

TEST(Properties, findsValuesBySectionAndKey) {
    Properties properties(false, true);
    properties.setValue("ip", "10.0.0.1");
    properties.setValue("ip", "10.0.0.2");
    properties.setValue("ip", "other", "Section");
    EXPECT_EQ(properties.getValue("ip"), "10.0.0.2");
    EXPECT_EQ(properties.getValue("ip", "SECTION"), "other");
    // The section matches in any case, but its keys are case-sensitive here.
    EXPECT_EQ(properties.getValue("IP", "section"), "");
    EXPECT_EQ(properties.getValue("ip", "none"), "");
}

TEST(Properties, orderTheirKeysBySignedBytes) {
    const Properties::KeyLess exact{true}, folded{false};
    // As a signed char 0xc3 is -61, below the 97 of a.
    EXPECT_TRUE(exact("\xc3\xa4", "a"));
    EXPECT_TRUE(exact("ab", "abc"));
    EXPECT_TRUE(exact("B", "a"));
    EXPECT_FALSE(folded("B", "a"));
    // Neither is less, so a map takes them for one key.
    EXPECT_FALSE(folded("A", "a") || folded("a", "A"));
}

}  // namespace
