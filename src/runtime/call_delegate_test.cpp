#include "runtime/call_delegate.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "log/config.h"
#include "runtime/context.h"
#include "runtime/testing.h"

namespace {

TEST(CallDelegate, MovesItsArgumentsToTheDelegatorsThread) {
    ev::RunnableContext context;
    auto delegator = context.createCallDelegator();
    int received = 0;
    const CallDelegate<void(std::unique_ptr<int>, const std::string&)> delegate(
        *delegator, [&](std::unique_ptr<int> number, const std::string& text) {
            received = *number + int(text.size());
        });

    EXPECT_TRUE(delegate(std::make_unique<int>(40), std::string("ab")));
    EXPECT_EQ(received, 0);
    context.processEvents();
    EXPECT_EQ(received, 42);

    delegator.reset();
    EXPECT_FALSE(delegate(std::make_unique<int>(1), ""));
}

TEST(CallDelegate, DropsWaitingCallsWhenItDies) {
    const tavlo::Capture log(tavlo::Category::UTIL);
    ev::RunnableContext context;
    bool ran = false;
    {
        const CallDelegate<void()> delegate(context.getCallDelegator(), [&] { ran = true; });
        EXPECT_TRUE(delegate());
    }
    context.processEvents();
    EXPECT_FALSE(ran);
    EXPECT_TRUE(log.contains("ignoring delegated invokation -- CallDelegate<> has been destroyed"));
}

TEST(CallDelegate, WaitsForARunningCallWhenItDies) {
    TestContext context;
    std::promise<void> begun;
    std::atomic<bool> ended = false;
    {
        const CallDelegate<void()> delegate(context.getCallDelegator(), [&] {
            begun.set_value();
            std::this_thread::sleep_for(std::chrono::milliseconds(30));
            ended = true;
        });
        delegate();
        begun.get_future().wait();
    }
    EXPECT_TRUE(ended);
}

}  // namespace
