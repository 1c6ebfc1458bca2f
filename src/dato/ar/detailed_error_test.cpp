#include "dato/ar/detailed_error.h"

#include <gtest/gtest.h>

namespace {

TEST(DetailedError, isOneLineOfText) {
    EXPECT_EQ(DetailedError().toString(), "");
    EXPECT_EQ((DetailedError{false, "No route", ""}).toString(), "No route");
    EXPECT_EQ(std::string(DetailedErrorException("No route", "port 443").what()),
              "No route --- port 443");
}

TEST(DetailedError, carriesItsTextsOnlyWhenItFailed) {
    const std::pair<DetailedError, std::string> cases[] = {
        {{false, "a", "b"}, "|L0|a|b|"},
        {{true, "a", "b"}, "|L1|"},
    };
    for (const auto& [error, text] : cases) {
        std::string written;
        dato::ar::Archiver out(written);
        out << error;
        EXPECT_EQ(written, text);

        DetailedError copy{false, "old", "old"};
        dato::ar::Unarchiver in(text);
        in >> copy;
        EXPECT_EQ(copy, error.success ? DetailedError() : error);
    }
}

}  // namespace
