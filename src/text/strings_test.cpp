#include "text/strings.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(Strings, CaseIsAsciiOnly) {
    EXPECT_EQ(toLower("AZ@[\xC3\x84"), "az@[\xC3\x84");
    EXPECT_EQ(toUpper("az`{\xC3\xA4"), "AZ`{\xC3\xA4");
    EXPECT_TRUE(equalsIgnoreCase("Host", "hOST"));
    EXPECT_FALSE(equalsIgnoreCase("host", "host1"));
    EXPECT_TRUE(startsWith("profile0", "Profile", false));
    EXPECT_FALSE(startsWith("profile0", "Profile", true));
    EXPECT_FALSE(startsWith("Pro", "Profile", false));
}

TEST(Strings, Trims) {
    EXPECT_EQ(trim(" \t\n\v\f\ra b\xA0 "), "a b\xA0");
    EXPECT_EQ(trim(" \n"), "");
    EXPECT_EQ(trimLeft(" a "), "a ");
    EXPECT_EQ(trimRight(" a "), " a");
}

TEST(Strings, Unquotes) {
    const std::pair<std::string, std::string> cases[] = {
        {R"("a b")", "a b"},    {R"("")", ""},          {R"(")", R"(")"},
        {R"("a\")", R"("a\")"}, {R"("a\\")", R"(a\\)"}, {R"("\")", R"("\")"},
        {R"("a" )", R"("a" )"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(unquote(text, '"', '\\'), expected) << text;
}

TEST(Strings, SplitsAndJoins) {
    EXPECT_THAT(splitAny("a; b,,", ";,"), ElementsAre("a", " b", "", ""));
    EXPECT_THAT(splitAny("", ";"), ElementsAre(""));
    EXPECT_EQ(joinStrings({"a", "", "b"}, ", "), "a, , b");
    EXPECT_EQ(joinStrings({}, ", "), "");
}

TEST(Strings, MatchesWildcards) {
    const std::tuple<std::string, std::string, bool> cases[] = {
        {"", "", true},
        {"", "a", false},
        {"*", "", true},
        {"a.b", "a.b", true},
        {"*.corp.local", "x.y.corp.local", true},
        {"*.corp.local", "corp.local", false},
        {"192.168.*", "192.168.1.1", true},
        {"a*a", "a", false},
        {"a**b*c", "a-b-b-c", true},
        {"*ab*ab", "xab", false},
        {"a*b", "abc", false},
    };
    for (const auto& [pattern, text, expected] : cases)
        EXPECT_EQ(wildcardMatch(pattern, text), expected) << pattern << " " << text;
    EXPECT_FALSE(wildcardMatch(std::string(1000, '*') + "b", std::string(10000, 'a')));
}

TEST(Strings, KnowsHostnames) {
    for (const char* host : {"", "pc-1.example", "10.0.0.1", "::", "fe80::1:ABCD"})
        EXPECT_TRUE(isValidHostname(host)) << host;
    for (const char* host : {"a:1", "a/b", "a\\b", "a*", "fe80::12345", "fe80::g", "::1/64"})
        EXPECT_FALSE(isValidHostname(host)) << host;
}

TEST(Strings, ReadsNumbers) {
    const std::pair<std::string, int> cases[] = {
        {"", 0},
        {"12abc", 12},
        {" \n-7", -7},
        {"+3", 3},
        {"- 3", 0},
        {"--3", 0},
        {"0x10", 0},
        {"2147483648", 2147483647},
        {"-2147483648", -2147483647 - 1},
        {"-99999999999999999999999", -2147483647 - 1},
    };
    for (const auto& [text, number] : cases)
        EXPECT_EQ(stringToInt(text), number) << text;
    EXPECT_EQ(stringToInt64("-9223372036854775808"), INT64_MIN);
    EXPECT_EQ(stringToInt64("9223372036854775808"), INT64_MAX);
    EXPECT_EQ(stringToNumber<uint64_t>("-2"), UINT64_MAX - 1);
    EXPECT_EQ(stringToNumber<uint32_t>("-99999999999"), UINT32_MAX);
}
