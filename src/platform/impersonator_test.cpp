#include "platform/impersonator.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <future>

#include "host/testing.h"

using namespace std::chrono_literals;

TEST(Impersonator, waitsForSomebodyToLogOnAndTellsWhenItIsAnother) {
    host::TestHost machine;
    const std::string user = host::userOf(geteuid()).name;
    machine.set({{"consoleSession", 0}, {"sessions", {{{"id", 2}, {"user", user}}}}});
    int changes = 0;
    signals::has_slots slots;
    Impersonator::eventTokenChanged().connect(&slots, [&] { ++changes; });
    EXPECT_FALSE(Impersonator::DetectToken({0ms}));

    auto found = std::async([] { return Impersonator::DetectToken({60s}); });
    machine.set({{"consoleSession", 2}});
    EXPECT_TRUE(found.get());
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(Impersonator::DetectToken({0ms}));
    EXPECT_EQ(changes, 1) << "it is the same one";
    machine.set({{"consoleSession", 0}});
    EXPECT_FALSE(Impersonator::DetectToken({0ms}));
    EXPECT_EQ(changes, 2);
}
