#include "forms/pattern.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

// Copied everywhere, and tried in more ways than there is time for.
constexpr const char* email = R"(^\w+([.-]?\w+)*@\w+([.-]?\w+)*(\.\w{2,3})+$)";

TEST(Patterns, fitTheWholeText) {
    const struct {
        const char* pattern;
        const char* text;
        bool fits;
    } cases[] = {
        {"[0-9]+", "123", true},
        {"[0-9]+", "123a", false},
        {"a|ab", "ab", true},
        {"^a.b$", "a\nb", true},
        {"a", "a\n", false},
        {"...", "\xC3\xA4\xC3\xB6\xC3\xBC", true},
        {"", "", true},
        // What Perl reads otherwise.
        {R"([^/\]+)", "name", true},
        {R"([^/\]+)", R"(a\b)", false},
        {R"([[:digit:]\]x)", R"(\x)", true},
        {"[]a]+", "a]", true},
        {R"(\[\\\])", R"([\])", true},
        // Letters of every language, digits of one.
        {R"([[:alpha:]]+ \w+\b)", "Jürgen Groß", true},
        {"[^[:alpha:]]", "ü", false},
        {R"(\d[[:digit:]][[:xdigit:]])", "12f", true},
        {R"(\d|[[:digit:]])", "٣", false},
        {R"(\D[^[:digit:]][[:^digit:]][[:alpha:][:^digit:]])", "٣٣٣٣", true},
        {R"(\D|[^[:digit:]]|[[:^digit:]])", "3", false},
        {R"([\d]+\\d\Q\d[(?\E)", R"(\d\d\d[(?)", true},
        {"[-+[:digit:]]+", "+4-9", true},
        {email, "alice.anderson-longname.smith@company.com", true},
        {email, "alice.anderson-longname.smith@company", false},
        {"([a-z]+ ?)*", "the one in the second room of the third floor, left", false},
        {"([a-z]+ ?)*|[^!]+", "the one in the second room of the third floor, left", true},
    };
    for (const auto& [pattern, text, fits] : cases)
        EXPECT_EQ(fitsPattern(text, pattern), fits) << pattern << " " << text;
}

TEST(Patterns, fromOutsideEndInTimeAndMemory) {
    std::string manyGroups = "(a|b)*";  // each round keeps what all of them have found
    for (int i = 0; i < 5000; ++i)
        manyGroups += "()";
    const std::string patterns[] = {manyGroups,
                                    "(a",
                                    "[a",
                                    "[[:x",
                                    "[:digit:]",
                                    "[+-[:digit:]]",
                                    "a\\",
                                    "\xFF",
                                    "((a+)*)*[bc]",
                                    "(a|(?R))*",
                                    std::string(100'000, '('),
                                    "(((a{999}){999}){999}){999}"};
    for (const std::string& pattern : patterns)
        EXPECT_THROW(fitsPattern(std::string(8192, 'a'), pattern), std::runtime_error)
            << pattern.substr(0, 50);
}

}  // namespace
