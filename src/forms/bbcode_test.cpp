/*
 * Checks the plain text made of whole messages, and that the parser reports the same however a
 * message is cut into pieces.
 */
#include "forms/bbcode.h"

#include <gtest/gtest.h>

#include "forms/bbcode_parser.h"

namespace {

TEST(BBCode, losesItsTagsButNoWords) {
    // With its 302 characters it is longer than a tag may be.
    const std::string runaway = "[" + std::string(300, 'a') + "]";
    // In the case with 199 letters, "[" and the letters fill the 200 characters of a tag, so the
    // "[" after them starts a new one and "[b]" is dropped.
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

TEST(BBCode, isTakenApartInPiecesOfAnySize) {
    struct Writer : ftext::BBCodeParser::Callback {
        void tag(const ftext::BBCodeParser::Tag& tag) override {
            written += "<" + std::to_string(tag.type) + (tag.isClosing ? "/" : "") + tag.color +
                       tag.text + ">";
        }
        void text(const std::string& text) override { written += text + "|"; }
        std::string written;
    };
    // Of the colours, "#12" has just enough characters, the second has brackets and commas, and
    // the third has 13 letters where 12 are allowed.
    const std::string message =
        "a[color=#12]b[/color][color=rgb(1,2,3)][color=abcdefghijklm][nudge][/nudge][openurl][b";
    for (size_t size = 1; size <= message.size(); ++size) {
        Writer writer;
        ftext::BBCodeParser parser(writer);
        for (size_t i = 0; i < message.size(); i += size)
            parser.parse(std::string_view(message).substr(i, size));
        // Brings out the "[b" that is still pending.
        parser.finish();
        EXPECT_EQ(writer.written,
                  "a|<9#12[color=#12]>b|<9/[/color]><9black[color=rgb(1,2,3)]>"
                  "<9black[color=abcdefghijklm]><1[nudge]>[/nudge]|<3[openurl]>[b|");
    }
}

}  // namespace
