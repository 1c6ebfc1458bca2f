#include "host/wait.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <future>

#include "host/clock.h"

using namespace std::chrono_literals;
using host::Error;

namespace {

TEST(Wait, endsByLimitOrFlag) {
    host::AbortFlag abort = false;
    const host::Waiting endless({.abort = &abort});
    const host::Waiting limited({2h, &abort});
    const host::Waiting longest({std::chrono::milliseconds::max()});
    EXPECT_EQ(limited.over(), Error::None);
    EXPECT_EQ(limited.slice(), 250ms);

    host::shiftClocks(0s, 3h);
    EXPECT_EQ(limited.over(), Error::TimedOut);
    EXPECT_EQ(limited.slice(), 0ms);
    EXPECT_EQ(endless.over(), Error::None);
    EXPECT_EQ(longest.over(), Error::None);

    abort = true;
    EXPECT_EQ(endless.over(), Error::Cancelled);
}

TEST(Wait, looksOnceWithoutTime) {
    int looks = 0;
    const auto lookFor = [&](bool isThere) {
        return host::waitUntil({{0ms}}, [&](auto) { return ++looks, isThere; });
    };
    EXPECT_EQ(lookFor(true), Error::None);
    EXPECT_EQ(lookFor(false), Error::TimedOut);
    EXPECT_EQ(looks, 2);
}

TEST(Wait, hearsOfAChange) {
    std::mutex mutex;
    std::condition_variable changed;
    bool isSet = false;
    const auto setter = std::async(std::launch::async, [&] {
        const std::lock_guard lock(mutex);
        isSet = true;
        changed.notify_one();
    });
    std::unique_lock lock(mutex);
    EXPECT_EQ(host::waitFor(changed, lock, {{}}, [&] { return isSet; }), Error::None);
    EXPECT_EQ(host::waitFor(changed, lock, {{1ms}}, [] { return false; }), Error::TimedOut);
    EXPECT_TRUE(lock);
}

TEST(Wait, takesAMutexInTime) {
    std::timed_mutex mutex;
    const auto held = host::lockWithin(mutex, {{}});
    EXPECT_TRUE(held);
    EXPECT_FALSE(std::async(std::launch::async, [&] {
                     return bool(host::lockWithin(mutex, {{1ms}}));
                 }).get());
}

}  // namespace
