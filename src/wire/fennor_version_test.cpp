#include "wire/fennor_version.h"

#include <gtest/gtest.h>

namespace {

TEST(FennorVersion, travelsAsText) {
    const FennorVersion version{"22.3.1", "r5", "2024-01-02"};
    EXPECT_EQ(version.toString(), "22.3.1;r5;2024-01-02;");
    EXPECT_EQ(FennorVersion::fromString(version.toString()), version);

    const std::pair<const char*, FennorVersion> cases[] = {
        {"", {}},
        {"unknown_version", {}},
        {"Unknown_Version", {"Unknown_Version", "", ""}},
        {"a;b", {"a", "b", ""}},
        {"a;b;c;d", {"a", "b", "c"}},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(FennorVersion::fromString(text), expected) << text;
    EXPECT_EQ((FennorVersion{"a", "", "c"}.toString()), "unknown_version");
}

TEST(FennorVersion, isOrderedAsTextAndItsNumbersAsNumbers) {
    const FennorVersion ten{"10.0", "x", "y"}, nine{"9.0", "x", "y"};
    EXPECT_LT(ten, nine);
    EXPECT_GT(ten.toVersionNumbers(), nine.toVersionNumbers());
    EXPECT_LT((FennorVersion{"1", "a", "z"}), (FennorVersion{"1", "b", "a"}));
}

TEST(FennorVersion, findsItsNumbers) {
    const struct {
        const char* version;
        int first, second, third;
    } cases[] = {
        {"22.3.1", 22, 3, 1},
        {"25", 25, 0, 0},
        {"", 0, 0, 0},
        {" 7beta.-2.x.9", 7, -2, 0},
        {"4294967296.-4294967296", 2147483647, -2147483648, 0},
    };
    for (const auto& [version, first, second, third] : cases)
        EXPECT_EQ((FennorVersion{version, "", ""}.toVersionNumbers()),
                  (FennorVersion::VersionNumbers{first, second, third}))
            << version;
}

}  // namespace
