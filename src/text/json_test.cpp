#include "text/json.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST(ParseJson, tellsWhatIsWrongWithoutTheText) {
    const struct {
        std::string text;
        const char* reason;
    } cases[] = {
        {R"({"script": "login hunter2)"
         "\xfc\"}",
         "parse error at line 1, column 26"},
        {R"(["hunter2" hunter2])", "parse error at line 1, column 12"},
        {"[1" + std::string(400, '0') + "]", "too large"},
        {std::string(1001, '[') + std::string(1001, ']'), "too deep"},
        {std::string(100'000, '['), "too deep"},
    };
    for (const auto& [text, reason] : cases) {
        EXPECT_TRUE(parseJson(text).is_discarded()) << reason;
        try {
            parseJsonOrThrow(text);
            ADD_FAILURE() << reason;
        } catch (const std::runtime_error& error) {
            EXPECT_THAT(error.what(),
                        AllOf(HasSubstr(reason), Not(HasSubstr("hunter")), Not(HasSubstr("000"))));
        }
    }
}

TEST(ParseJson, countsOnlyTheLevelsThatAreOpen) {
    std::string text = R"(["\"[)" + std::string(2000, '[') + '"';
    for (int i = 0; i < 2000; ++i)
        text += ",[]";
    EXPECT_EQ(parseJson(text + "]").size(), 2001u);
    EXPECT_TRUE(parseJsonOrThrow(std::string(1000, '[') + std::string(1000, ']')).is_array());
}
