/*
 * Checks that the last arrival opens a barrier for all, and that a time limit or a stop request
 * ends a wait.
 */
#include "runtime/thread_barrier.h"

#include <gtest/gtest.h>

#include <future>

#include "runtime/thread.h"

using namespace std::chrono_literals;

namespace {

TEST(ThreadBarrier, OpensForAllWhenTheLastArrives) {
    CThreadBarrier barrier(3);
    auto first = std::async(std::launch::async, [&] { return barrier.arrive(); });
    auto second = std::async(std::launch::async, [&] { return barrier.arrive({1h}); });
    EXPECT_TRUE(barrier.arrive());
    EXPECT_TRUE(first.get());
    EXPECT_TRUE(second.get());
}

TEST(ThreadBarrier, GivesUpWhenTimeRunsOutOrTheThreadIsStopped) {
    CThreadBarrier barrier(3);
    EXPECT_FALSE(barrier.arrive({1ms}));

    std::promise<bool> opened;
    CThread thread;
    // The arrival that timed out still counts: with this one, 3 - 2 = 1 is missing, so only the
    // stop request ends the wait.
    thread.start([&] { opened.set_value(barrier.arrive()); });
    thread.requestStop();
    EXPECT_FALSE(opened.get_future().get());
}

}  // namespace
