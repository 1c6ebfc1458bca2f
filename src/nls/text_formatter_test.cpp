/*
 * Checks what CTextFormatter makes of a text by comparing it with literal results. Two helpers
 * lead into it: format() passes typed arguments, formatPacked() passes arguments that are texts
 * already, both with the classic locale so that the machine's settings don't matter. A marker can
 * come out differently on the two ways, so the marker test runs both. The last test needs the
 * formatter to come to an end on markers that multiply or nest deeply.
 */
#include "nls/text_formatter.h"

#include <gmock/gmock.h>

#include <array>

namespace {

using std::string;
using std::vector;
using testing::ElementsAre;
using testing::Pair;
using Kind = FormatSpecifier::Kind;

// TERM, TERM_ and TERM_2 begin alike, so that the tests can tell where a name ends. The formatters
// refer to this vector, so it must outlive them.
const vector<FormatSpecifier> specifiers{
    {Kind::Time, "date", "%Y"},
    {Kind::Constant, "TERM", "a word"},
    {Kind::Constant, "TERM_", "underscored"},
    {Kind::Constant, "TERM_2", "numbered"},
    {Kind::Constant, "OUTER", "[#TERM] ##"},
    {Kind::Constant, "SELF", "me and #SELF"},
};

template <class... Args>
string format(std::string_view text, const Args&... args) {
    // A new formatter for each call, because the room for inserted text is shared by all that one
    // formatter does.
    return CTextFormatter(specifiers, std::locale::classic())
        .format(text, nls::Arguments(std::array<nls::Argument, sizeof...(args)>{args...}));
}

string formatPacked(std::string_view text, const vector<string>& arguments = {}) {
    return CTextFormatter(specifiers, std::locale::classic()).formatPacked(text, arguments);
}

TEST(TextFormatter, writesArgumentsAsTheirDirectivesSay) {
    // For "%date", 86400 * 400 is 400 days after the start of 1970, hence 1971. The 1 in "%date1"
    // is the number of the argument, so both directives write the same one.
    const struct {
        string actual, expected;
    } cases[] = {
        {format("%d items", 5), "5 items"},
        {format("%d%d", 1, 2), "12"},
        {format("%d%%", 5), "5%"},
        {format("100%%"), "100%%"},
        {format("#%d", 7), "#7"},
        // Only behind the number of an argument is a zero a flag.
        {format("%05d", 42), "   42"},
        {format("%1$05d", 42), "00042"},
        {format("%1$05d", -42), "-0042"},
        {format("%-10s|", "ab"), "ab        |"},
        {format("%+d %#x %X %o", 3, 255, 255, 8), "+3 0xff FF 10"},
        {format("%x %hx %lx", -1, -1, -1), "ffffffff ffff ffffffff"},
        {format("%lld %I64x %llx", int64_t(1) << 40, int64_t(1) << 40, -1),
         "1099511627776 10000000000 ffffffffffffffff"},
        // Without a length a number keeps the size that it was given with.
        {format("%u", 4294967295u), "-1"},
        {format("%u %d", size_t(4294967295u), int64_t(-1) << 40), "4294967295 -1099511627776"},
        {format("%Iu", -1), "18446744073709551615"},
        {format("%.0f %.2f %e %g %lf", 2.5, 2.5, 2.5, 2.5, 2.5f),
         "2.500000 2.50 2.500000e+00 2.5 2.500000"},
        {format("%c %C %s %S", 'a', u'\u00e4', string("b"), u"\u00f6"), "a \u00e4 b \u00f6"},
        {format("%s %S", static_cast<const char*>(nullptr), static_cast<char16_t*>(nullptr)),
         "(null) (null)"},
        {format("%date, %date1", 86400 * 400), "1971, 1971"},
        {format("%TERM: %s", "x"), "a word: x"},
    };
    for (const auto& [actual, expected] : cases)
        EXPECT_EQ(actual, expected);
}

TEST(TextFormatter, takesArgumentsByNumber) {
    EXPECT_EQ(format("%2$s %1$s", "a", "b"), "b a");
    EXPECT_EQ(format("%2$s %1$s %2$s", "a", "b"), "b a b");
    // Nothing in the text takes the first two arguments, and the directive stays although a third
    // is given.
    EXPECT_EQ(format("%3$s", "a", "b", "c"), "%3$s");
    EXPECT_EQ(format("%0$s", "a"), "%0$s");
}

TEST(TextFormatter, leavesWhatIsNoDirective) {
    // Arguments are at hand, so a piece wrongly taken for a directive would show by what it
    // writes.
    for (const char* text :
         {"%p", "%n", "%PATH%", "%", "50 %", "%.", "%I3d", "%-", "%99999999999$s"})
        EXPECT_EQ(format(text, 1, 2), text);
    EXPECT_EQ(format("%PATH% %s", "x"), "%PATH% x");
}

TEST(TextFormatter, writesNothingForMissingAndOtherArguments) {
    EXPECT_EQ(format("<%s><%5d><%f><%c><%date>"), "<><><><><>");
    // An argument of another kind is used up and writes nothing: 1 goes to the first %s, "a" to
    // the second, "b" to %d.
    EXPECT_EQ(format("<%s><%s><%d><%S><%f><%C>", 1, "a", "b", "c", 1, 'd'), "<><a><><><><>");
}

TEST(TextFormatter, packsArgumentsAsTexts) {
    const std::array<nls::Argument, 4> arguments{-1, 3.14159265, "x;y", 'c'};
    // Width and precision aren't applied in packing: "%.1f" still gives "3.14159", and "%10s" adds
    // no spaces.
    EXPECT_THAT(CTextFormatter(specifiers, std::locale::classic())
                    .packArguments("%05d %.1f %10s %c %PATH%", nls::Arguments(arguments)),
                ElementsAre(Pair("arg1", "-1"), Pair("arg2", "3.14159"), Pair("arg3", "x;y"),
                            Pair("arg4", "c"), Pair("arg5", ""), Pair("body", testing::_)));
}

TEST(TextFormatter, formatsPackedArguments) {
    // Digits are read up to the first other character, so "12x" counts as 12 and is then padded to
    // five places.
    EXPECT_EQ(formatPacked("%2$s %1$05d", {"12x", "b"}), "b 00012");
    EXPECT_EQ(formatPacked("%d %x", {"4294967296", "-1"}), "4294967296 ffffffff");
    EXPECT_EQ(formatPacked("%c%C", {"xyz", "\u00e4"}), "x\u00e4");
    EXPECT_EQ(formatPacked("<%s%d>"), "<>");
    EXPECT_EQ(formatPacked("%date", {"0"}), "1970");
    try {
        formatPacked("%ld", {"1"});
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_THAT(error.what(), testing::EndsWith("type = 2"));
    }
}

TEST(TextFormatter, replacesMarkers) {
    // Names end differently on the two ways. Within the text "#TERM_2" is TERM_ followed by a 2,
    // and "#TERMs" is an unknown name; within an argument the longest known name counts, giving
    // TERM_2, and TERM followed by an "s".
    const struct {
        string text, inText, inArgument;
    } cases[] = {
        {"#TERM", "a word", "a word"},          {"#TERM#", "a word#", "a word#"},
        {"##TERM", "#TERM", "#TERM"},           {"#NOSUCH", "#NOSUCH", "#NOSUCH"},
        {"#TERMs", "#TERMs", "a words"},        {"#TERM_2", "underscored2", "numbered"},
        {"a ## b", "a # b", "a # b"},           {"a ## b #TERM", "a # b a word", "a # b a word"},
        {"#OUTER", "[a word] #", "[a word] #"}, {"#SELF", "me and #SELF", "me and #SELF"},
    };
    for (const auto& [text, inText, inArgument] : cases) {
        EXPECT_EQ(format(text), inText);
        EXPECT_EQ(formatPacked("%s", {text}), inArgument);
    }
    EXPECT_EQ(format("%s", "#TERM"), "#TERM");
    // As a marker, a time specifier writes the present time, but within an argument it stays as
    // written.
    EXPECT_THAT(format("#date"), testing::StartsWith("20"));
    EXPECT_EQ(formatPacked("%s", {"#date"}), "#date");
}

// Fifty words, each made of two others, would fill any memory; a long chain of them, the stack.
TEST(TextFormatter, endsMarkersThatMultiply) {
    vector<FormatSpecifier> bomb;
    for (char name = 'A'; name < 'Z'; ++name)
        for (char second = 'A'; second < 'C'; ++second)
            bomb.push_back({Kind::Constant, string{name, second},
                            string{'#', char(name + 1), 'A', '#', char(name + 1), 'B', 'x'}});
    // Unlimited, the 25 levels would double up to 2^25 unknown "#Z" markers, over 100 million
    // characters. The room of 1 << 20 must stop that early.
    EXPECT_LT(CTextFormatter(bomb, std::locale::classic()).replaceMarkers("#AA").size(), 2 << 20);

    const auto name = [](int i) {
        return string{char('a' + i / 26 / 26), char('a' + i / 26 % 26), char('a' + i % 26)};
    };
    vector<FormatSpecifier> chain;
    // Ends one short of 26^3, so the last link points to "zzz", the highest name that three
    // letters can write; nothing defines it.
    for (int i = 0; i < 26 * 26 * 26 - 1; ++i)
        chain.push_back({Kind::Constant, name(i), '#' + name(i + 1)});
    CTextFormatter(chain, std::locale::classic()).replaceMarkers("#aaa");
}

}  // namespace
