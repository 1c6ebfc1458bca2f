/*
 * Checks that delegated calls run on the queue's thread, and that they are refused or dropped once
 * the delegator or the queue has gone. TestContext brings a running thread, while a plain
 * RunnableContext runs calls only when the test asks for it. The last test lets owners, and
 * finally the queue, die while other threads still post.
 */
#include "runtime/context.h"

#include <gtest/gtest.h>

#include <future>

#include "log/config.h"
#include "runtime/testing.h"

namespace {

constexpr const char* dropped = "ignoring delegated invokation -- CallDelegator has been destroyed";

TEST(CallDelegator, RunsCallsOnTheQueuesThread) {
    TestContext context;
    const auto delegator = context.createCallDelegator();
    EXPECT_FALSE(delegator->isSameThread());
    std::promise<bool> inside;
    EXPECT_TRUE(delegator->defer([&] { inside.set_value(delegator->isSameThread()); }));
    EXPECT_TRUE(inside.get_future().get());
}

TEST(CallDelegator, DropsCallsOnceItIsGone) {
    const tavlo::Capture log(tavlo::Category::UTIL);
    ev::RunnableContext context;
    auto delegator = context.createCallDelegator();
    const auto handle = delegator->handle();
    bool ran = false;
    // Nobody runs this queue yet, so the call surely still waits when the delegator dies.
    handle->defer([&] { ran = true; });
    delegator.reset();
    context.processEvents();
    EXPECT_FALSE(ran);
    EXPECT_TRUE(log.contains(dropped));
    EXPECT_FALSE(handle->defer([] {}));
    // One message came from the queued call when its turn came, the other from the defer() that
    // was refused.
    EXPECT_EQ(log.texts().size(), 2);
}

TEST(CallDelegator, MayOutliveItsQueue) {
    auto context = std::make_unique<ev::RunnableContext>();
    const auto delegator = context->createCallDelegator();
    context.reset();
    EXPECT_FALSE(delegator->isSameThread());
    EXPECT_FALSE(delegator->defer([] {}));
}

TEST(CallDelegator, StormOfOwnersThatDieWhileOthersPost) {
    // Calls reach into their owner, which only the delegator's destructor protects.
    struct Owner {
        explicit Owner(ev::ContextInterface& context) : delegator(context.createCallDelegator()) {}
        std::unique_ptr<int> value = std::make_unique<int>(0);
        std::unique_ptr<CallDelegator> delegator;
    };

    auto context = std::make_unique<TestContext>();
    std::vector<std::unique_ptr<CThread>> threads;
    for (int i = 0; i < 3; ++i) {
        threads.push_back(std::make_unique<CThread>());
        threads.back()->start([&] {
            for (int round = 0; round < 200; ++round) {
                auto owner = std::make_unique<Owner>(*context);
                CThread poster;
                // The calls get a bare pointer into the owner. It stays valid only because the
                // delegator's destructor waits for a running call and turns away later ones.
                poster.start([value = owner->value.get(), handle = owner->delegator->handle()] {
                    for (int call = 0; call < 50 && handle->defer([value] { ++*value; }); ++call) {
                    }
                });
                // Odd rounds let the calls posted so far run first; even rounds close the
                // delegator while calls may still be queued or just running.
                if (round % 2)
                    context->waitForFlush();
                // Must come before the owner's value is freed. From here on defer() returns false,
                // which also ends the poster's loop early.
                owner->delegator.reset();
                owner.reset();
            }
        });
    }
    for (const auto& thread : threads)
        thread->wait();

    // At last the queue itself goes while somebody posts.
    const auto delegator = context->createCallDelegator();
    CThread poster;
    poster.start([&] {
        // Ends only when the queue's gate is closed, since this delegator itself stays alive.
        while (delegator->defer([] {})) {
        }
    });
    context.reset();
}

}  // namespace
