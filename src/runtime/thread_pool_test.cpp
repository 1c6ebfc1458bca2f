/*
 * Checks the pool's limit, that it survives exceptions, and that a gentle stop spares the running
 * task. Latches, promises and a barrier set the order of events, so no check depends on how fast
 * threads run.
 */
#include "runtime/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <latch>
#include <stdexcept>

#include "runtime/thread_barrier.h"

using namespace std::chrono_literals;

namespace {

TEST(ThreadPool, RunsTasksSideBySideUpToItsLimit) {
    std::atomic<int> running = 0;
    std::atomic<int> most = 0;
    std::latch done(20);
    CThreadBarrier together(3);
    CThreadPool pool(3);
    for (int i = 0; i < 20; ++i)
        pool.enqueue([&] {
            const int now = ++running;
            // A failed exchange reloads seen, so the loop ends once most is at least now.
            for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
            }
            // Holds the first three tasks until all of them are running; later ones pass the open
            // barrier.
            together.arrive();
            --running;
            done.count_down();
        });
    EXPECT_EQ(most, 0) << "the pool hasn't been started";
    pool.start();
    done.wait();
    EXPECT_EQ(most, 3);
}

TEST(ThreadPool, GoesOnAfterATaskThatThrows) {
    std::latch done(1);
    CThreadPool pool(1);
    pool.start();
    pool.enqueue([] { throw std::runtime_error("no"); });
    // The pool has one thread, so this runs only if that thread outlived the exception.
    pool.enqueue([&] { done.count_down(); });
    done.wait();
}

TEST(ThreadPool, StopLeavesTheRunningTaskAloneAndDropsTheRest) {
    std::latch begun(1);
    std::latch stopped(1);
    std::promise<bool> wasAsked;
    std::atomic<bool> ranSecond = false;
    {
        CThreadPool pool(1);
        pool.enqueue([&] {
            begun.count_down();
            stopped.wait();
            wasAsked.set_value(AThread::current().isStopRequested());
            interruptibleSleep(1h);  // until the pool dies
        });
        pool.enqueue([&] { ranSecond = true; });
        pool.start();
        begun.wait();
        pool.stop(false);
        // Released after stop() has returned, so the task looks at its flag when a request would
        // already be there.
        stopped.count_down();
        EXPECT_FALSE(wasAsked.get_future().get());
    }
    EXPECT_FALSE(ranSecond);
}

}  // namespace
