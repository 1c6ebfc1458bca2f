#include "platform/singleton_app.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "host/test_process.h"
#include "host/testing.h"

using namespace std::chrono_literals;

namespace {

TEST(ASingletonApp, waitsForAnotherHolderToGo) {
    const host::TestHost machine;
    host::TestProcess holder([](const auto& ready) {
        ASingletonApp guard("ui", false);
        if (guard.tryLock(0s, false))
            ready();
        pause();
    });
    ASingletonApp guard("ui", false), other("ui", true);
    EXPECT_TRUE(other.tryLock(0s, false));
    auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(guard.tryLock(1s, true)) << "it doesn't listen";
    EXPECT_GE(std::chrono::steady_clock::now() - start, 1200ms);

    std::jthread killer([&] {
        std::this_thread::sleep_for(100ms);
        holder.kill();
    });
    start = std::chrono::steady_clock::now();
    EXPECT_TRUE(guard.tryLock(20s, false));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s) << "it goes as soon as it can";
    EXPECT_TRUE(guard.tryLock(0s, false));
    guard.unlock();
    EXPECT_TRUE(ASingletonApp("ui", false).tryLock(0s, false));
}

TEST(ASingletonApp, endsWhenItIsAsked) {
    const host::TestHost machine;
    std::promise<void> asked;
    ASingletonApp polite("ui", false, [&] { asked.set_value(); }, true);
    ASingletonApp next("ui", false, [&] { next.unlock(); });
    ASingletonApp last("ui", false, [] { FAIL() << "nobody asked"; });
    ASSERT_TRUE(polite.tryLock(0s, false));
    EXPECT_TRUE(next.tryLock(60s, true));
    asked.get_future().get();
    EXPECT_TRUE(last.tryLock(60s, true));
    last.unlock();
    EXPECT_TRUE(last.tryLock(0s, false)) << "as often as wanted";
}

}  // namespace
