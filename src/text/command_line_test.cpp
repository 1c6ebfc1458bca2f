#include "text/command_line.h"

#include <gtest/gtest.h>

#include <random>

using Arguments = std::vector<std::string>;

TEST(CommandLine, QuotesWhatNeedsIt) {
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {R"(C:\dir\)", R"(C:\dir\)"},
        {R"(C:\my dir\)", R"("C:\my dir\\")"},
        {R"(a"b)", R"("a\"b")"},
        {R"(a\\"b)", R"("a\\\\\"b")"},
        {"a\nb", "\"a\nb\""},
        {R"(SEND_FAREWELL="")", R"(SEND_FAREWELL="")"},
        {R"(SEND FAREWELL="")", R"("SEND FAREWELL=\"\"")"},
        {R"(="")", R"("=\"\"")"},
    };
    for (const auto& [argument, quoted] : cases)
        EXPECT_EQ(quoteArgument(argument), quoted);

    EXPECT_EQ(buildCommandLine({}), "");
    EXPECT_EQ(buildCommandLine({"a b", "", "c"}), "\"a b\"  c");
}

TEST(CommandLine, Splits) {
    EXPECT_EQ(splitCommandLine(""), Arguments());
    EXPECT_EQ(splitCommandLine(R"(  a  "" b\ "c d"e NAME="" "open )"),
              (Arguments{"a", "", "b\\", "c de", "NAME=", "open "}));

    std::mt19937 random(1);
    for (int round = 0; round < 2000; ++round) {
        Arguments arguments(3);
        for (std::string& argument : arguments)
            for (size_t length = 1 + random() % 6; length > 0; --length)
                argument += "\\\" a"[random() % 4];
        const std::string commandLine = buildCommandLine(arguments);
        ASSERT_EQ(splitCommandLine(commandLine), arguments) << commandLine;
    }
}
