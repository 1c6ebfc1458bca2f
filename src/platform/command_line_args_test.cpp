#include "platform/command_line_args.h"

#include <gtest/gtest.h>

TEST(CommandLineArgs, findsWholeArguments) {
    const CCmdLineArgs args = {"agent", "--ui", "--UI", "--ui"};
    EXPECT_EQ(args.find("--ui"), 1);
    EXPECT_EQ(args.find("--ui", 2), 3);
    EXPECT_EQ(args.find("--u"), -1);
    EXPECT_EQ(args.find("--ui", 9), -1);
    EXPECT_NE(CCmdLineArgs::current().at(0).find("command_line_args-test"), std::string::npos);
}
