/*
 * Checks a thread's life from start to end: its name and state, restarts, stop requests, stack
 * size, exceptions, and what happens when its object lets go of it or dies on it. Promises hold
 * the bodies at known points. The sleeps of an hour are there to be cut short, so a stop that goes
 * unheard shows as a test that hangs.
 */
#include "runtime/thread.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <future>
#include <stdexcept>

#include "host/clock.h"
#include "log/config.h"
#include "runtime/alarmer.h"
#include "runtime/clocks.h"

using namespace std::chrono_literals;

namespace {

TEST(Thread, KnowsItsNameAndItsState) {
    CThread thread;
    EXPECT_FALSE(thread.isRunning());
    std::promise<void> end;
    std::string name;
    thread.start("a name longer than the system's", [&] {
        name = AThread::currentName();
        end.get_future().wait();
    });

    EXPECT_TRUE(thread.isRunning());
    EXPECT_FALSE(thread.wait({0ms}));
    EXPECT_THROW(thread.start([] {}), std::runtime_error);

    end.set_value();
    // Also makes it safe to read name below: the body's write comes before the end that this waits
    // for.
    EXPECT_TRUE(thread.wait());
    EXPECT_FALSE(thread.isRunning());
    EXPECT_EQ(name, "a name longer than the system's");
}

TEST(Thread, StartsAgainWithoutTheOldStopRequest) {
    CThread thread;
    thread.start([] {});
    // May come before or after the first thread's end. Either way the next start() makes a new
    // record, whose flag is unset.
    thread.requestStop();
    thread.wait();
    bool slept = false;
    thread.start([&] { slept = interruptibleSleep(1ms); });
    thread.wait();
    EXPECT_TRUE(slept);
}

TEST(Thread, DestructorEndsASleep) {
    std::promise<bool> slept;
    {
        CThread thread;
        thread.start([&] { slept.set_value(interruptibleSleep(1h)); });
    }
    EXPECT_FALSE(slept.get_future().get());
}

TEST(Thread, SleepFollowsTheClocks) {
    std::promise<void> begun;
    std::promise<bool> slept;
    CThread thread;
    thread.start([&] {
        begun.set_value();
        slept.set_value(interruptibleSleep(1h));
    });
    begun.get_future().wait();
    auto result = slept.get_future();
    // begun is set before the sleep starts, so one shift could come too early; the loop shifts
    // until the sleep has noticed.
    while (result.wait_for(1ms) != std::future_status::ready)
        host::shiftClocks(0s, 1h);
    EXPECT_TRUE(result.get());
}

TEST(Thread, OneThatTheProgramDidntStartCanBeStopped) {
    std::promise<AThread*> self;
    std::thread foreign([&] {
        self.set_value(&AThread::current());
        EXPECT_FALSE(interruptibleSleep(1h));
        // The request stays, so even a sleep of no length reports the stop rather than its time.
        EXPECT_FALSE(interruptibleSleep(0ms));
    });
    self.get_future().get()->requestStop();
    foreign.join();
    // The request went to the other thread's record, not to this one's.
    EXPECT_FALSE(AThread::current().isStopRequested());
}

TEST(Thread, HasTheStackThatItWasGiven) {
    const auto stackOf = [](size_t wanted) {
        // Stays 0 unless the body runs, so the check for a size of 1 also shows that such a thread
        // starts.
        size_t size = 0;
        CThread thread;
        thread.start(
            "stack",
            [&] {
                pthread_attr_t attributes;
                pthread_getattr_np(pthread_self(), &attributes);
                pthread_attr_getstacksize(&attributes, &size);
                pthread_attr_destroy(&attributes);
            },
            wanted);
        thread.wait();
        return size;
    };
    EXPECT_EQ(stackOf(64 << 20), 64 << 20);
    EXPECT_GT(stackOf(1), 0) << "what the system needs at least";
}

TEST(Thread, AlarmsComeFromAThreadThatNobodyHoldsUp) {
    std::promise<std::string> alarm;
    signals::has_slots slots;
    const auto timer = alarmer().createTimer();
    // A second firing would set the promise again, which throws.
    timer->setSingleShot(true);
    timer->eventFired.connect(&slots, [&] { alarm.set_value(AThread::currentName()); });
    timer->restart(1);
    EXPECT_EQ(alarm.get_future().get(), "alarmer");
}

TEST(Thread, ExceptionEndsOnlyTheThread) {
    const tavlo::Capture log(tavlo::Category::UTIL);
    CThread thread;
    thread.start("reader", [] { throw std::runtime_error("no paper"); });
    EXPECT_TRUE(thread.wait());
    // An int is no std::exception, so this takes the other handler of runLogged().
    thread.start("writer", [] { throw 1; });
    EXPECT_TRUE(thread.wait());
    EXPECT_TRUE(log.contains("exception in thread 'reader': no paper"));
    EXPECT_TRUE(log.contains("exception in thread 'writer': unknown"));
}

TEST(Thread, AbandonedOneKeepsWhatItsBodyHolds) {
    std::promise<void> end;
    std::promise<int> seen;
    {
        CThread thread;
        thread.start([held = std::make_unique<int>(7), &end, &seen] {
            end.get_future().wait();
            seen.set_value(*held);
        });
        // The destructor now finds no record and doesn't wait. Otherwise it would block for good,
        // as end is set only after this block.
        thread.abandon();
    }
    end.set_value();
    EXPECT_EQ(seen.get_future().get(), 7);
}

TEST(Thread, MayDestroyItsOwnObject) {
    std::promise<void> owned;
    std::promise<bool> waited;
    auto thread = std::make_unique<CThread>();
    thread->start([&] {
        // Keeps the object alive until start() has returned on the other thread.
        owned.get_future().wait();
        const bool result = thread->wait();
        // The destructor's own wait() fails here too, so it detaches the thread. The body goes on,
        // since the thread holds it and not the object.
        thread.reset();
        waited.set_value(result);
    });
    owned.set_value();
    EXPECT_FALSE(waited.get_future().get());
}

}  // namespace
