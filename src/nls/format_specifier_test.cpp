#include "nls/format_specifier.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "host/testing.h"

namespace {

using std::string;

string text(const FormatSpecifier& specifier, int64_t seconds, string token = {}) {
    return specifier.text(seconds, token, std::locale::classic());
}

string errorOf(const string& name, const string& format) {
    return host::failureOf([&] { CFormatSpecifierFactory::Create(name, format); });
}

TEST(FormatSpecifier, isMadeAsTheLanguagePackSays) {
    using CFormatSpecifierFactory::Create;
    EXPECT_EQ(Create("logtime", "").format, "%Y%m%d %H%M%S");
    EXPECT_EQ(Create("logtime", "%d.%m.%Y %%").format, "%d.%m.%Y %%");
    EXPECT_EQ(Create("timeinterval", "DHm").format, "DHm");
    EXPECT_EQ(Create("COMPANY", "100%").format, "100%");
    EXPECT_EQ(Create("OTHER_PRODUCT_2", "x").kind, FormatSpecifier::Kind::Constant);

    const string invalid = "Format specifier logtime contains invalid characters.";
    EXPECT_EQ(errorOf("logtime", "%#I:%M"), invalid);
    EXPECT_EQ(errorOf("logtime", "%s"), invalid);
    EXPECT_EQ(errorOf("logtime", "%H%"), invalid);
    for (const string name : {"nosuch", "", "2X", "_X", "X Y"})
        EXPECT_EQ(errorOf(name, ""), "Format specifier class not implemented for " + name);
}

TEST(FormatSpecifier, tellsLocalTime) {
    setenv("TZ", "XYZ-2", 1);
    using CFormatSpecifierFactory::Create;
    const int64_t time = 1700000000;  // 2023-11-14 22:13:20 UTC
    EXPECT_EQ(text(Create("fulldatefulltime", ""), time),
              "Wednesday, November 15, 2023, 12:13:20 AM");
    EXPECT_EQ(text(Create("timez", ""), time), "12:13 AM XYZ");
    EXPECT_EQ(text(Create("bubblechattime", ""), time + 9 * 3600), "9:13 AM");
    EXPECT_EQ(text(Create("date", ""), std::numeric_limits<int64_t>::max()), "");
}

TEST(FormatSpecifier, tellsIntervalsInWords) {
    const FormatSpecifier interval = CFormatSpecifierFactory::Create("timeinterval", "");
    const int64_t oneOfEach = 86400 + 3600 + 60 + 1;
    const struct {
        int64_t seconds;
        string token, expected;
    } cases[] = {
        {oneOfEach, "timeinterval", "1 day(s), 1 hour(s), 1 minute(s) and 1 second(s)"},
        {oneOfEach, "timeintervalHm", "25 hour(s) and 1 minute(s)"},
        {3600, "", "60 minute(s)"},
        {3601, "", "1 hour(s) and 1 second(s)"},
        {0, "", ""},
        {2 * 2629744, "", "2 month(s) and 1 second(s)"},
        {4294967295, "timeintervalS", "4294967295 second(s)"},
    };
    for (const auto& [seconds, token, expected] : cases)
        EXPECT_EQ(text(interval, seconds, token), expected);
    EXPECT_EQ(text(CFormatSpecifierFactory::Create("timeinterval", "DHm"), oneOfEach),
              "1 day(s), 1 hour(s) and 1 minute(s)");
}

}  // namespace
