/*
 * Drives the queues through order, delays, exceptions, nested runs and their end. Most tests run a
 * queue on their own thread with exec() or processEvents(), so the results need no lock;
 * TestContext and CThread come in where a second thread matters. Long delays are passed by
 * shifting the monotonic clock instead of sleeping. Two derived queues record what
 * scheduleDelayedCallback() is asked for, which shows what a foreign loop would be told.
 */
#include "runtime/event_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <stdexcept>

#include "host/clock.h"
#include "runtime/dropped.h"
#include "runtime/testing.h"
#include "runtime/thread.h"

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// In milliseconds, as postDelayed() takes them.
constexpr int hour = 3600'000;

TEST(RunnableQueue, KeepsTheOrderOfEachThread) {
    constexpr int calls = 2000;
    // Three threads post, but only the one in exec() writes here, so the vectors need no lock.
    // Order is promised within each poster, not between them.
    std::vector<int> seen[3];
    ev::RunnableQueue queue;
    {
        std::vector<std::future<void>> posters;
        for (auto& mine : seen)
            posters.push_back(std::async(std::launch::async, [&] {
                for (int i = 0; i < calls; ++i)
                    queue.enqueue([&mine, i] { mine.push_back(i); });
            }));
        for (auto& poster : posters)
            poster.wait();
        // Posted after all posters are done, so it stands last and exec() returns only when every
        // number has been seen.
        queue.enqueue([] { throw ev::ExitException(5, "enough"); });
        EXPECT_EQ(queue.exec(), 5);
    }
    for (const auto& mine : seen) {
        EXPECT_EQ(mine.size(), calls);
        EXPECT_TRUE(std::is_sorted(mine.begin(), mine.end()));
    }
}

TEST(RunnableQueue, ExecTellsWhyItEnded) {
    ev::RunnableQueue queue;
    EXPECT_EQ(queue.exec({1ms}), ev::RunnableQueue::timedOut);

    std::promise<int> result;
    {
        // The thread is asked to stop when it goes out of scope, and that ends an exec() without a
        // time limit.
        CThread thread;
        thread.start([&] { result.set_value(queue.exec()); });
    }
    EXPECT_EQ(result.get_future().get(), ev::RunnableQueue::stopped);
}

TEST(RunnableQueue, ExceptionLeavesTheRestForTheNextRun) {
    ev::RunnableQueue queue;
    std::vector<int> seen;
    queue.enqueue([&] { seen.push_back(1); });
    queue.enqueue([] { throw std::runtime_error("broken"); });
    queue.enqueue([&] { seen.push_back(2); });
    queue.postDelayed([] { throw std::runtime_error("late"); }, hour);
    queue.postDelayed([&] { seen.push_back(3); }, hour);
    // The call that throws has already left the queue, so it doesn't come again. The one behind it
    // stays ready.
    EXPECT_THROW(queue.exec(), std::runtime_error);
    EXPECT_THAT(seen, ElementsAre(1));

    host::shiftClocks(0s, 1h);
    // Ready calls go before delayed ones: 2 is seen, then the late call throws. It was taken out
    // before it ran, so the next run goes straight on to 3.
    EXPECT_THROW(queue.processEvents(), std::runtime_error);
    EXPECT_THAT(seen, ElementsAre(1, 2));
    queue.processEvents();
    EXPECT_THAT(seen, ElementsAre(1, 2, 3));
}

TEST(RunnableQueue, LoopAroundItIsAskedToComeBackForTheRest) {
    struct : ev::RunnableQueue {
        void scheduleDelayedCallback(int64_t milliseconds) override {
            asked.push_back(milliseconds);
        }
        std::vector<int64_t> asked;
    } queue;
    queue.enqueue([] { throw std::runtime_error("broken"); });
    queue.enqueue([] {});
    EXPECT_THROW(queue.processEvents(), std::runtime_error);
    // One call was left behind by the exception, and the queue asks to be called again at once.
    EXPECT_THAT(queue.asked, ElementsAre(0));

    queue.postDelayed([] {}, hour);
    queue.processEvents();
    // The hour comes from postDelayed() itself. A processEvents() that leaves nothing ready must
    // not ask for 0 again.
    EXPECT_THAT(queue.asked, ElementsAre(0, hour)) << "it would never sleep";
}

TEST(RunnableQueue, EventMayRunTheQueue) {
    ev::RunnableQueue queue;
    std::vector<int> seen;
    queue.enqueue([&, text = std::string("a text too long to lie in place")] {
        queue.enqueue([&] { seen.push_back(2); });
        // The call that pushes 1 was already ready, and 2 went in behind it, so this nested run
        // does both. The second one finds nothing and swaps the two empty rings.
        queue.processEvents();
        queue.processEvents();
        // The running call must have been moved out of the ring, or its captured text, 31
        // characters long, might not survive the nested runs.
        seen.push_back(static_cast<int>(text.size()));
    });
    queue.enqueue([&] { seen.push_back(1); });
    queue.processEvents();
    EXPECT_THAT(seen, ElementsAre(1, 2, 31));
}

TEST(RunnableQueue, RunsOnOneThreadOnly) {
    TestContext context;
    EXPECT_FALSE(context.isProcessingThread());
    std::promise<bool> inside;
    context.enqueue([&] { inside.set_value(context.isProcessingThread()); });
    EXPECT_TRUE(inside.get_future().get());
    // The queue belongs to the context's thread while that one runs events, and a second thread is
    // turned away with an exception.
    EXPECT_THROW(context.exec(), std::runtime_error);
    EXPECT_THROW(context.processEvents(), std::runtime_error);
}

TEST(Queue, DelayedCallsComeWhenTheirTimeHasCome) {
    ev::RunnableQueue queue;
    std::vector<int> seen;
    const auto post = [&](int number, int64_t delay) {
        return queue.postDelayed([&seen, number] { seen.push_back(number); }, delay);
    };
    EXPECT_EQ(queue.msUntilNextDelayed(), -1);
    post(3, 3 * hour);
    post(1, hour);
    const auto cancelled = post(0, 1);
    post(2, hour);
    // The delay is cut so that now plus delay neither overflows nor reaches the value that means
    // no delayed call.
    post(4, std::numeric_limits<int64_t>::max());
    post(-1, 0);
    queue.cancelDelayed(cancelled);
    // Call 0 was due after 1 ms. Cancelling it must move the earliest time back to that of call 1,
    // about an hour away; half an hour leaves room for a slow machine.
    EXPECT_GT(queue.msUntilNextDelayed(), hour / 2);

    queue.processEvents();
    EXPECT_THAT(seen, ElementsAre(-1));
    host::shiftClocks(0s, 1h);
    EXPECT_EQ(queue.msUntilNextDelayed(), 0);
    queue.processEvents();
    EXPECT_THAT(seen, ElementsAre(-1, 1, 2));
    host::shiftClocks(0s, 2h);
    queue.processEvents();
    EXPECT_THAT(seen, ElementsAre(-1, 1, 2, 3));
}

TEST(Queue, WaitingThreadNoticesAnEarlierDelayedCall) {
    TestContext context;
    std::promise<void> ran;
    context.postDelayed([] {}, hour);
    context.settle();
    // Due before the call that the thread is waiting for, so postDelayed() has to wake it.
    // Otherwise it could sleep on for most of the hour.
    context.postDelayed([&] { ran.set_value(); }, 1);
    ran.get_future().wait();
}

TEST(Queue, FlushFailsWhenNobodyRunsTheQueue) {
    ev::RunnableQueue queue;
    EXPECT_FALSE(queue.waitForFlush({1ms}));

    std::promise<bool> flushed;
    {
        CThread thread;
        // No time limit here: only the stop request of the calling thread can end this wait, as
        // nobody runs the queue.
        thread.start([&] { flushed.set_value(queue.waitForFlush()); });
    }
    EXPECT_FALSE(flushed.get_future().get()) << "its thread was stopped";
}

TEST(Queue, TellsOfItsEndAndOfEachCallThatItDrops) {
    std::string told;
    signals::has_slots slots;
    const auto say = [&](const char* text) { return [&told, text] { told += text; }; };
    {
        ev::RunnableQueue queue;
        queue.eventDestroyed.connect(&slots, say("end "));
        queue.enqueue(orWhenDropped(say("ran "), say("dropped a call that ran ")));
        queue.processEvents();
        queue.enqueue(orWhenDropped(say("ran too late "), say("dropped ")));
    }
    // A call that runs gives up its drop action first, so the first one says only "ran ". The
    // second is destroyed with the members of RunnableQueue, before the destructor of Queue emits
    // eventDestroyed; hence "dropped " comes before "end ".
    EXPECT_EQ(told, "ran dropped end ");
}

// The queue of a thread whose loop belongs to somebody else.
class GuestQueue : public ev::Queue {
public:
    ~GuestQueue() override { retire(); }

    void enqueue(Task run) override { calls.push_back(std::move(run)); }
    bool isProcessingThread() const override { return true; }
    // Only notes the request. The test plays the loop and calls processDelayedEvents() itself.
    void scheduleDelayedCallback(int64_t milliseconds) override { asked.push_back(milliseconds); }
    using Queue::processDelayedEvents;

    std::vector<Task> calls;
    std::vector<int64_t> asked;
};

TEST(Queue, AsksAForeignLoopToCallAgain) {
    GuestQueue queue;
    queue.postDelayed([] { throw std::runtime_error("late"); }, 5 * hour);
    queue.postDelayed([] {}, 6 * hour);
    // The call after 6 hours asks for nothing, because an earlier one is already asked for.
    EXPECT_THAT(queue.asked, ElementsAre(5 * hour));
    queue.processDelayedEvents();
    EXPECT_EQ(queue.asked.size(), 2) << "it was too early";

    host::shiftClocks(0s, 5h);
    EXPECT_THROW(queue.processDelayedEvents(), std::runtime_error);
    ASSERT_EQ(queue.asked.size(), 3);
    // Asked for even though the call threw. One hour of the 6 is left, less the little time that
    // the test itself has taken.
    EXPECT_NEAR(static_cast<double>(queue.asked.back()), hour, hour / 10.0);
}

}  // namespace
