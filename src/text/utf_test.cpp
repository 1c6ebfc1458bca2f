#include "text/utf.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(Utf, Converts) {
    const std::pair<std::string, std::u16string> cases[] = {
        {"", u""},
        {"a\u00e4\u20ac\U0001F600", u"a\u00e4\u20ac\U0001F600"},
        {"a\0b"s, u"a\0b"s},
    };
    for (const auto& [narrow, wide] : cases) {
        EXPECT_EQ(toWide(narrow), wide);
        EXPECT_EQ(toUtf8(wide), narrow);
    }
    EXPECT_EQ(toWide("a\0\0"s), u"a\0"s);
    EXPECT_EQ(toUtf8(u"a\0\0"s), "a\0"s);
}

TEST(Utf, InvalidTextsGiveNothing) {
    for (const char* text : {"a\x80", "a\xC3", "\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80"})
        EXPECT_EQ(toWide(text), u"");
    for (char16_t surrogate : {0xD800, 0xDC00})
        for (const std::u16string& text : {u"a"s + surrogate, surrogate + u"a"s})
            EXPECT_EQ(toUtf8(text), "");
}

TEST(Utf, CutsBetweenCharacters) {
    const std::string text = "a\u00e4\u20ac";
    const std::string_view cut[] = {"", "a", "a", "a\u00e4", "a\u00e4", "a\u00e4", text, text};
    for (size_t size = 0; size < std::size(cut); ++size)
        EXPECT_EQ(firstBytes(text, size), cut[size]) << size;
    EXPECT_EQ(firstBytes("\x80\x80", 1), "");
}

TEST(Utf, EscapesHtml) {
    EXPECT_EQ(htmlEscape("<a href=\"x\">'\u00e4' &amp;\n"),
              "&lt;a href=&quot;x&quot;&gt;&apos;\u00e4&apos; &amp;amp;<br/>");
    EXPECT_EQ(htmlEscape("a\xC3(\xE2\x82<\x80"), "a[bad-UTF8]([bad-UTF8]&lt;[bad-UTF8]");
}

TEST(Utf, RemovesNonPrintable) {
    const std::string name = "Pr\u00fcfung \u2014 \u65e5\u672c (1)\U0001F600.exe";
    EXPECT_EQ(removeNonPrintable(name), name);
    EXPECT_EQ(removeNonPrintable("a\0b\x1F\x7F\u0085\u202Ec\xC3.d\xFF\uFEFF"s), "abc.d");
}
