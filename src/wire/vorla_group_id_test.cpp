#include "wire/vorla_group_id.h"

#include <gtest/gtest.h>

namespace {

TEST(VorlaGroupId, hasAKindAndANumber) {
    const struct {
        const char* text;
        VorlaGroupId::Kind kind;
        int number;
    } cases[] = {
        {"", VorlaGroupId::None, 0},
        {"vorla_group:private:", VorlaGroupId::None, 0},
        {"Vorla_group:private:42", VorlaGroupId::None, 0},
        {"vorla_group:private:12:x", VorlaGroupId::Private, 12},
        {"vorla_group:private:abc", VorlaGroupId::Private, 0},
        {"vorla_group:shared:7", VorlaGroupId::Shared, 7},
        {"vorla_group:external:4294967301", VorlaGroupId::External, 2147483647},
    };
    for (const auto& [text, kind, number] : cases) {
        const auto id = VorlaGroupId::fromString(text);
        EXPECT_EQ(id.kind(), kind) << text;
        EXPECT_EQ(id.number(), number) << text;
        EXPECT_EQ(id.toString(), text);
    }
}

TEST(VorlaGroupId, comparesByThem) {
    const auto id = [](const char* text) { return VorlaGroupId::fromString(text); };
    EXPECT_EQ(id("vorla_group:shared:05"), id("vorla_group:shared:5"));
    EXPECT_LT(id("vorla_group:private:9"), id("vorla_group:shared:5"));
    EXPECT_LT(id("vorla_group:shared:5"), id("vorla_group:shared:9"));
}

}  // namespace
