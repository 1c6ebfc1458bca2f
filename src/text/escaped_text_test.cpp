#include "text/escaped_text.h"

#include <gmock/gmock.h>

#include <random>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using namespace std::string_literals;

TEST(EscapedText, WritesItems) {
    EXPECT_EQ(escapedVectorToText({}), "");
    EXPECT_EQ(escapedVectorToText({"b", "", "a;\\=\n\x7f\r\0"s}), "b;;a\\;\\\\=\\n\\d\r\\0;");
    EXPECT_EQ(escapedVectorToText({"a/b", "c;d"}, '/'), "a\\/b/c;d/");
    EXPECT_EQ(escapedSetToText({"b", "\xff", "a"}), "a;b;\xff;");
}

TEST(EscapedText, WritesMaps) {
    EXPECT_EQ(mapToEscapedText({}), "");
    EXPECT_EQ(mapToEscapedText({{"b=;\n", "="}, {"a", ";\\\0\x7f"s}}),
              "a=\\;\\\\\\0\\d;b\\=;\\n==");
    EXPECT_EQ(intMapToEscapedText({{10, "x"}, {-2, ""}, {9, "y;"}}), "-2=;9=y\\;;10=x");
}

TEST(EscapedText, ReadsItems) {
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"", {}},
        {";", {""}},
        {"a;;b", {"a", "", "b"}},
        {"a;b;", {"a", "b"}},
        {"\\x\\;\\0;\\n\\d", {"x;\0"s, "\n\x7f"}},
        {"a;b\\", {"a"}},
    };
    for (const auto& [text, items] : cases)
        EXPECT_EQ(escapedTextToVector(text), items) << text;
    EXPECT_THAT(escapedTextToSet("b/a;/b", '/'), ElementsAre("a;", "b"));
}

TEST(EscapedText, ReadsMaps) {
    EXPECT_THAT(escapedTextToMap(""), IsEmpty());
    EXPECT_THAT(escapedTextToMap("b=2=2;a=;b=3;k;e\\=y=v"),
                ElementsAre(Pair("a", ""), Pair("b", "2=2"), Pair("k;e=y", "v")));
    EXPECT_THAT(escapedTextToMap("a=1;fragment"), ElementsAre(Pair("a", "1")));
    EXPECT_THAT(escapedTextToMap("a=1;b=2\\"), ElementsAre(Pair("a", "1")));
}

TEST(EscapedText, CarriesAnyBytes) {
    std::mt19937 random(1);
    const std::string bytes = "\0\n\x7f\\;=0nd\xff"s;
    const auto item = [&] {
        std::string text(random() % 6, ' ');
        for (char& c : text)
            c = bytes[random() % bytes.size()];
        return text;
    };
    for (int round = 0; round < 2000; ++round) {
        const std::vector<std::string> items = {item(), item(), item()};
        ASSERT_EQ(escapedTextToVector(escapedVectorToText(items)), items);
        const std::map<std::string, std::string> map = {{item(), item()}, {item(), item()}};
        ASSERT_EQ(escapedTextToMap(mapToEscapedText(map)), map);
    }
}
