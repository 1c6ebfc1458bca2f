/*
 * Exercises signals from one thread to many. The first tests connect recording receivers and
 * compare what arrived, and in what order. The fixture DuringAnEmission lets a slot change the
 * signal that is calling it, and the delegated tests run a context's queue by hand to see what is
 * called at once and what waits. Disconnecting times a disconnect against a running slot. The
 * storms at the end mostly check no values: they let threads connect, emit and destroy at once,
 * and fail by crashing, hanging or tripping a sanitizer.
 */
#include "runtime/signals.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <barrier>
#include <chrono>
#include <future>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>

#include "log/config.h"
#include "runtime/context.h"
#include "runtime/testing.h"

namespace {

using signals::Delivery;
using signals::has_slots;
using signals::signal;
using testing::ElementsAre;
using testing::IsEmpty;

// Records what its slots were called with. The slots keep a pointer to it, so it has to stay where
// it is while they are connected.
struct Receiver {
    auto onText() {
        return [this](const std::string& text) { calls.push_back(text); };
    }
    // Takes no arguments and so fits any signal: the connection leaves away all that the signal
    // passes.
    auto onAnything() {
        return [this] { calls.push_back("anything"); };
    }

    // Declared before the slots, so that it is destroyed after them, when no slot can write to it
    // any more.
    std::vector<std::string> calls;
    has_slots slots;
};

TEST(Signals, CallSlotsOfAllKindsInTheirOrder) {
    signal<std::string, int> source;
    signal<std::string> forwarded;
    Receiver receiver;
    auto& calls = receiver.calls;
    source.connect(&receiver.slots, receiver.onText());
    source.connect(&receiver.slots, receiver.onAnything());
    // The other signal is emitted from within this slot, so its own slot runs before the fourth
    // connection gets its turn. The number is left away on the way.
    source.connect(forwarded);
    source.connect(&receiver.slots,
                   [&](std::string, int number) { calls.push_back(std::to_string(number)); });
    forwarded.connect(&receiver.slots,
                      [&](std::string text) { calls.push_back("forwarded " + text); });

    source.emit("text", 5);
    EXPECT_THAT(calls, ElementsAre("text", "anything", "forwarded text", "5"));
}

TEST(Signals, PassReferencesThrough) {
    // emit() takes const Args&, which for bool& collapses to a plain bool&. The slot therefore
    // writes to the caller's variable, not to a copy.
    signal<const std::string&, bool&> source;
    has_slots receiver;
    source.connect(&receiver,
                   [](const std::string& text, bool& handled) { handled = text == "mine"; });
    bool handled = false;
    source.emit("mine", handled);
    EXPECT_TRUE(handled);
}

TEST(Signals, EmitNothingWhileBlockedOrDisconnected) {
    signal<std::string> source;
    Receiver first;
    Receiver second;
    // The first receiver is connected twice. Disconnecting it below removes both connections,
    // which takes the count from 3 to 1.
    for (auto* receiver : {&first, &second, &first})
        source.connect(&receiver->slots, receiver->onText());
    EXPECT_EQ(source.connectionCount(), 3);

    source.block();
    source.emit("blocked");
    source.block(false);
    source.disconnect(&first.slots);
    EXPECT_EQ(source.connectionCount(), 1);
    source.emit("second only");
    second.slots.disconnect_all();
    source.emit("nobody");
    EXPECT_EQ(source.connectionCount(), 0);
    source.connect(&first.slots, first.onText());
    source.emit("again");

    EXPECT_THAT(first.calls, ElementsAre("again"));
    EXPECT_THAT(second.calls, ElementsAre("second only"));
}

TEST(Signals, GoOnAfterASlotHasThrown) {
    signal<bool> source;
    Receiver receiver;
    source.connect(&receiver.slots, [](bool fails) {
        if (fails)
            throw std::runtime_error("no");
    });
    source.connect(&receiver.slots, receiver.onAnything());
    EXPECT_THROW(source.emit(true), std::runtime_error);
    EXPECT_THAT(receiver.calls, IsEmpty());
    // The exception has ended only its own emission. Both connections are still there, and the
    // second slot now gets its first call.
    source.emit(false);
    EXPECT_THAT(receiver.calls, ElementsAre("anything"));
}

TEST(Signals, LetGoOfASlotAsSoonAsOneEndIsGone) {
    const auto held = std::make_shared<int>();
    const auto slot = [held] {};
    auto source = std::make_unique<signal<>>();
    auto receiver = std::make_unique<has_slots>();
    source->connect(receiver.get(), slot);
    // One reference is held here, one by the local slot and one by the copy in the connection.
    EXPECT_EQ(held.use_count(), 3);
    receiver.reset();
    EXPECT_EQ(held.use_count(), 2);

    receiver = std::make_unique<has_slots>();
    source->connect(receiver.get(), slot);
    source.reset();
    // The receiver still lives, but it refers to the connection only weakly and so doesn't keep
    // the slot.
    EXPECT_EQ(held.use_count(), 2);
}

// What slots may do to the signal that calls them. The middle one of three does it.
class DuringAnEmission : public testing::Test {
protected:
    // Connects the three receivers in order and emits once. When it returns, one emission is
    // already over, and a test that emits again sees the second.
    template <class Deed>
    void middleSlotDoes(Deed deed) {
        source->connect(&first->slots, first->onAnything());
        source->connect(&middle->slots, [this, deed] {
            // Counted before the deed, so that a deed can tell its first run by a count of 1, also
            // when it emits again itself.
            ++deeds;
            deed();
        });
        source->connect(&last->slots, last->onAnything());
        source->emit();
    }

    std::unique_ptr<signal<>> source = std::make_unique<signal<>>();
    std::unique_ptr<Receiver> first = std::make_unique<Receiver>();
    std::unique_ptr<Receiver> middle = std::make_unique<Receiver>();
    std::unique_ptr<Receiver> last = std::make_unique<Receiver>();
    int deeds = 0;
};

TEST_F(DuringAnEmission, ASlotDisconnectsItself) {
    middleSlotDoes([this] { source->disconnect(&middle->slots); });
    source->emit();
    EXPECT_EQ(deeds, 1);
    EXPECT_THAT(last->calls, ElementsAre("anything", "anything"));
}

TEST_F(DuringAnEmission, ASlotDisconnectsItsNeighbours) {
    // The first neighbour has had its call by now and keeps it. The last one has not, and the
    // running emission must pass it over.
    middleSlotDoes([this] {
        source->disconnect(&first->slots);
        source->disconnect(&last->slots);
    });
    source->emit();
    EXPECT_EQ(deeds, 2);
    EXPECT_THAT(first->calls, ElementsAre("anything"));
    EXPECT_THAT(last->calls, IsEmpty());
}

TEST_F(DuringAnEmission, ASlotDestroysTheReceivers) {
    // The slot destroys the receiver it belongs to while it runs. Waiting for the running slot
    // here would never end, so a disconnect must not wait for its own thread.
    middleSlotDoes([this] {
        middle.reset();
        last.reset();
    });
    source->emit();
    EXPECT_EQ(deeds, 1);
    EXPECT_EQ(source->connectionCount(), 1);
}

TEST_F(DuringAnEmission, ASlotDestroysTheSignal) {
    // After this slot, emit() goes on with its local Emission alone and touches no member of the
    // signal.
    middleSlotDoes([this] { source.reset(); });
    EXPECT_THAT(first->calls, ElementsAre("anything"));
    EXPECT_THAT(last->calls, IsEmpty());
}

TEST_F(DuringAnEmission, ASlotConnectsMore) {
    middleSlotDoes([this] {
        // The new connection is not called in the emission that is under way, only in the next.
        // Without the condition that next emission would add yet another one.
        if (deeds == 1)
            source->connect(&middle->slots, middle->onAnything());
    });
    EXPECT_THAT(middle->calls, IsEmpty());
    source->emit();
    EXPECT_THAT(middle->calls, ElementsAre("anything"));
}

TEST_F(DuringAnEmission, ASlotEmitsAndDisconnectsInside) {
    middleSlotDoes([this] {
        // The outer emission calls the middle slot, which emits again. The inner emission calls it
        // a second time, and now it disconnects the last receiver. Neither emission may reach that
        // one, though the outer one began while it was connected.
        if (deeds == 1)
            source->emit();
        else
            source->disconnect(&last->slots);
    });
    EXPECT_EQ(deeds, 2);
    EXPECT_THAT(last->calls, IsEmpty());
}

TEST(DelegatedSignals, RunAtOnceOnlyWhereTheyMay) {
    ev::RunnableContext context;
    signal<std::string> source;
    Receiver direct;
    Receiver queued;
    source.connect(&direct.slots, direct.onText(), context.getCallDelegator());
    source.connect(&queued.slots, queued.onText(), context.getCallDelegator(),
                   Delivery::AlwaysQueued);

    // The test's thread is not the context's while no events are processed, so both calls are
    // queued, ahead of the function enqueued below.
    source.emit("elsewhere");
    EXPECT_THAT(direct.calls, IsEmpty());
    context.enqueue([&] {
        // Now on the context's own thread: the direct receiver is called before emit() returns,
        // while the other one's call goes to the end of the queue.
        source.emit("here");
        EXPECT_THAT(direct.calls, ElementsAre("elsewhere", "here"));
        EXPECT_THAT(queued.calls, ElementsAre("elsewhere"));
    });
    context.processEvents();
    // Runs again for what was queued during the first round.
    context.processEvents();
    EXPECT_THAT(queued.calls, ElementsAre("elsewhere", "here"));
}

TEST(DelegatedSignals, ArriveAfterTheSignalsDeathButNotTheReceivers) {
    const tavlo::Capture log(tavlo::Category::UTIL);
    ev::RunnableContext context;
    Receiver living;
    bool reached = false;
    {
        signal<std::string> source;
        // Dies before the signal, being declared after it, and both are gone before the queue is
        // processed. Its call is dropped with a message in the log.
        has_slots dying;
        source.connect(&living.slots, living.onText(), context.getCallDelegator());
        source.connect(&dying, [&] { reached = true; }, context.getCallDelegator());
        source.emit("last words");
    }
    context.processEvents();
    EXPECT_THAT(living.calls, ElementsAre("last words"));
    EXPECT_FALSE(reached);
    EXPECT_THAT(log.texts(), ElementsAre(testing::HasSubstr("ignoring delegated invokation -- "
                                                            "CallDelegate<> has been destroyed")));
}

// The slot runs on the context's thread while the test's thread disconnects.
class Disconnecting : public testing::TestWithParam<Delivery> {
protected:
    Disconnecting() {
        source->connect(
            receiver.get(),
            [this] {
                // Comes before the test's thread is woken, which then finds the connection already
                // cut but the slot still running. It also means that the pointer is not reset
                // while it is used here.
                if (disconnectsItself)
                    receiver->disconnect_all();
                begun.set_value();
                // Gives the other thread time to come to its disconnect. One that didn't wait
                // would return before the flag is set.
                std::this_thread::sleep_for(std::chrono::milliseconds(30));
                ended = true;
            },
            context.getCallDelegator(), GetParam());
    }

    void emitAndWaitForTheSlot() {
        // Emitting on the context's own thread lets the parameter choose the path: the slot runs
        // either inside this emission or later from the queue. A disconnect has to wait for both.
        context.enqueue([this] { source->emit(); });
        begun.get_future().wait();
    }

    std::unique_ptr<signal<>> source = std::make_unique<signal<>>();
    std::unique_ptr<has_slots> receiver = std::make_unique<has_slots>();
    bool disconnectsItself = false;
    std::promise<void> begun;
    std::atomic<bool> ended = false;
    // Declared last, so that it is destroyed before the members that the slot uses on its thread.
    TestContext context;
};

TEST_P(Disconnecting, WaitsForTheRunningSlot) {
    emitAndWaitForTheSlot();
    source->disconnect(receiver.get());
    EXPECT_TRUE(ended);
}

TEST_P(Disconnecting, WaitsForASlotThatHasDisconnectedItself) {
    disconnectsItself = true;
    emitAndWaitForTheSlot();
    // The receiver keeps its entry after the slot has disconnected itself, and so still finds the
    // list on which to wait.
    receiver.reset();
    EXPECT_TRUE(ended);
}

TEST_P(Disconnecting, WaitsAlsoWhenTheSignalIsGone) {
    emitAndWaitForTheSlot();
    // The receiver shares the connection list with the signal, so it can wait for the slot even
    // after the signal's death.
    source.reset();
    receiver.reset();
    EXPECT_TRUE(ended);
}

INSTANTIATE_TEST_SUITE_P(Signals, Disconnecting,
                         testing::Values(Delivery::WhenNeeded, Delivery::AlwaysQueued));

TEST(SameThreadCheck, EndsTheProcessOnASecondEmittingThread) {
    // Starts the test program anew for the child instead of only forking, which is risky when
    // other threads exist. The child runs this test from its beginning, so the two harmless calls
    // below happen there, too.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Switches the check on for two emissions and off again, as the flag is global and would reach
    // into other tests.
    const auto emitTwice = [](bool onTwoThreads, const CallDelegator* delegator) {
        signals::detail::check_emit_thread = true;
        signal<> source;
        has_slots receiver;
        if (delegator)
            source.connect(&receiver, [] {}, *delegator);
        else
            source.connect(&receiver, [] {});
        source.emit();
        if (onTwoThreads)
            std::thread([&] { source.emit(); }).join();
        else
            source.emit();
        signals::detail::check_emit_thread = false;
    };
    ev::RunnableContext context;
    emitTwice(false, nullptr);
    // Two threads are fine here: only connections without a delegator are checked.
    emitTwice(true, &context.getCallDelegator());
    // The log is sent to stderr inside the child, because that is where the expected message is
    // looked for.
    EXPECT_EXIT(
        {
            tavloSetBuiltinConfig("[tavlo/test]\noutput=stderr\ncategory.ALL=Error\n");
            tavloReadConfig("");
            emitTwice(true, nullptr);
        },
        testing::KilledBySignal(SIGABRT),
        "signal was emitted originally in thread t[0-9]+ but was just emitted in thread t[0-9]+");
}

// A receiver whose slot fails loudly when it runs too late.
struct Fragile {
    auto onNumber() {
        return [this](int number) { *sum += number; };
    }

    // On the heap, so that a slot that runs too late touches freed memory, which a sanitizer
    // reports. Atomic, because two emitting threads may be in the same slot at once.
    std::unique_ptr<std::atomic<int>> sum = std::make_unique<std::atomic<int>>(0);
    has_slots slots;
};

constexpr int rounds = 2000;

TEST(SignalStorm, ReceiversDieWhileOthersEmit) {
    TestContext context;
    signal<int> source;
    std::atomic<bool> done = false;
    const auto emitAll = [&] {
        while (!done)
            source.emit(1);
    };
    std::jthread firstEmitter(emitAll);
    std::jthread secondEmitter(emitAll);
    {
        // Changes the same connection list from another thread. It is joined at the end of this
        // block, before the emitters are told to stop, so they emit during all of its rounds.
        std::jthread neighbour([&] {
            for (int i = 0; i < rounds; ++i) {
                Fragile receiver;
                source.connect(&receiver.slots, receiver.onNumber());
                source.disconnect(&receiver.slots);
            }
        });
        for (int i = 0; i < rounds; ++i) {
            Fragile direct;
            Fragile delegated;
            source.connect(&direct.slots, direct.onNumber());
            source.connect(&delegated.slots, delegated.onNumber(), context.getCallDelegator());
            // The same receiver again, so that its destructor has two connections to cut, with
            // another receiver's between them.
            source.connect(&direct.slots, direct.onNumber());
        }
    }
    // The emitters are joined at the end of the test, which would never come without this.
    done = true;
}

TEST(SignalStorm, SignalsDelegatorsAndReceiversDieAtTheSameTime) {
    TestContext context;
    std::optional<signal<int>> source;
    std::optional<signal<int>> forwarded;
    std::optional<Fragile> receiver;
    std::unique_ptr<CallDelegator> delegator;

    // For the two threads below and the test's own. Each round passes it twice: once when all is
    // set up, and once when all is destroyed.
    std::barrier together(3);
    const auto each = [&](auto step) {
        return [&together, step] {
            for (int i = 0; i < rounds; ++i) {
                together.arrive_and_wait();  // all is set up
                step();
                together.arrive_and_wait();
            }
        };
    };
    std::jthread signalThread(each([&] { source.reset(); }));
    std::jthread receiverThread(each([&] { receiver.reset(); }));
    for (int i = 0; i < rounds; ++i) {
        delegator = context.createCallDelegator();
        source.emplace();
        forwarded.emplace();
        receiver.emplace();
        source->connect(*forwarded);
        source->connect(&receiver->slots, receiver->onNumber(), *delegator);
        source->connect(&receiver->slots, receiver->onNumber());
        forwarded->connect(&receiver->slots, receiver->onNumber(), context.getCallDelegator());
        // Leaves work behind for the destruction: the direct slot has run when this returns, but
        // the calls through the delegator and through the forwarded signal go by a queue and may
        // still be waiting or running.
        source->emit(1);
        together.arrive_and_wait();
        delegator.reset();
        forwarded.reset();
        // The next round fills the optionals again, so the other threads must have finished
        // resetting them.
        together.arrive_and_wait();
    }
}

// Two threads go through two signals in opposite directions, and disconnect on the way.
TEST(SignalStorm, SlotsReachEachOthersSignals) {
    signal<int> left;
    signal<int> right;
    has_slots owner;
    const auto cross = [&owner](signal<int>& from, signal<int>& to) {
        from.connect(&owner, [&to](int depth) {
            // Lives only for this call. Its destructor disconnects from a signal that the other
            // thread may be emitting just then.
            Fragile passing;
            to.connect(&passing.slots, passing.onNumber());
            if (depth > 0)
                to.emit(depth - 1);
        });
    };
    cross(left, right);
    cross(right, left);
    const auto emitMany = [](signal<int>& source) {
        // With 2, the slot on this signal emits 1 on the other one, whose slot emits 0 on this one
        // again, and there it ends. Each thread is thus inside both signals while the other comes
        // from the opposite side, and a lock held during a slot could block both for good.
        for (int i = 0; i < rounds; ++i)
            source.emit(2);
    };
    std::jthread other([&] { emitMany(left); });
    emitMany(right);
}

}  // namespace
