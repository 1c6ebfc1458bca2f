#include "agent/common/callback_button.h"

#include <gmock/gmock.h>

namespace {

using harlen::CallbackButton;

template <class T>
T throughThePipe(const T& value) {
    std::string text;
    dato::ar::Archiver out(text);
    out << value;
    dato::ar::Unarchiver in(text);
    T received;
    in >> received;
    return received;
}

TEST(CallbackButton, sendsItsResultsToOtherProcesses) {
    CallbackButton::Behavior behavior;
    behavior.messages.set({"a", "", "b|c"});
    behavior.allowAccessKey.set(true);
    EXPECT_EQ(throughThePipe(behavior), behavior);

    CallbackButton::SubmitResult result;
    EXPECT_TRUE(throughThePipe(result).error->success) << "what says nothing is a success";
    result.error.set({false, "No such key", "404"});
    result.supportSessionStartInfo.set("110x7731");
    EXPECT_EQ(throughThePipe(result), result);
    EXPECT_THAT(describeObject(result), testing::Not(testing::HasSubstr("7731")));
}

}  // namespace
