#include "runtime/thread_barrier.h"

#include <gtest/gtest.h>

#include <future>

#include "runtime/thread.h"

namespace {

TEST(ThreadBarrier, OpensForAllWhenTheLastArrives) {
    CThreadBarrier barrier(3);
    auto first = std::async(std::launch::async, [&] { return barrier.arrive(-1); });
    auto second = std::async(std::launch::async, [&] { return barrier.arrive(3600'000); });
    EXPECT_TRUE(barrier.arrive(-1));
    EXPECT_TRUE(first.get());
    EXPECT_TRUE(second.get());
}

TEST(ThreadBarrier, GivesUpWhenTimeRunsOutOrTheThreadIsStopped) {
    CThreadBarrier barrier(3);
    EXPECT_FALSE(barrier.arrive(1));

    std::promise<bool> opened;
    CThread thread;
    thread.start([&] { opened.set_value(barrier.arrive(-1)); });
    thread.requestStop();
    EXPECT_FALSE(opened.get_future().get());
}

}  // namespace
