#include "forms/bbcode.h"

#include <gtest/gtest.h>

namespace {

TEST(BBCode, losesItsTagsButNoWords) {
    const std::string runaway = "[" + std::string(300, 'a') + "]";
    const std::pair<std::string, std::string> cases[] = {
        {"[b]Hello[/b] [color=red]world[/color][nudge]", "Hello world"},
        {"[ul][li]a[/li][/ul][color=rgb(1,2,3)]b", "ab"},
        {"Call [url]123[/url] now", "Call 123 now"},
        {"[openurl]x[/openurl]", "x"},
        {"Go [url]there", "Go "},
        {"[URL]x[/URL] [/nudge] []", "[URL]x[/URL] [/nudge] []"},
        {"[url=x]y[/url]", "[url=x]y"},
        {"a[b", "a[b"},
        {"a[color=re", "a[color=re"},
        {"[b[i]x", "[b[i]x"},
        {runaway, runaway},
        {"[" + std::string(199, 'a') + "[b]x", "[" + std::string(199, 'a') + "x"},
        {"", ""},
    };
    for (const auto& [message, text] : cases)
        EXPECT_EQ(bbcodeToText(message), text);
}

}  // namespace
