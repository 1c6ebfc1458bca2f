#include "runtime/async.h"

#include <gtest/gtest.h>

#include <optional>
#include <stdexcept>

#include "host/clock.h"
#include "log/config.h"
#include "runtime/testing.h"

using namespace std::chrono_literals;

namespace {

// Runs the calls of the context until the callback has come.
class AsyncTest : public testing::Test {
protected:
    template <class T>
    std::function<void(std::future<T>)> callback(std::optional<std::future<T>>& result) {
        return [&](std::future<T> future) { result = std::move(future); };
    }
    template <class T>
    void runUntil(const std::optional<std::future<T>>& result) {
        while (!result)
            m_context.exec({1ms});
    }

    ev::RunnableContext m_context;
};

TEST_F(AsyncTest, BringsTheResultBack) {
    std::optional<std::future<std::string>> result;
    const ev::Async<std::string> call(
        m_context, [] { return AThread::currentName(); }, callback(result), 0ms, "fetch");
    runUntil(result);
    EXPECT_EQ(result->get(), "fetch");
    EXPECT_TRUE(call.isDone());
}

TEST_F(AsyncTest, BringsTheExceptionBack) {
    const std::function<void()> cases[] = {[] { throw std::runtime_error("no"); }, {}};
    for (const auto& function : cases) {
        std::optional<std::future<void>> result;
        const ev::Async<void> call(m_context, function, callback(result), 30s);
        runUntil(result);
        EXPECT_THROW(result->get(), std::exception);
    }
}

TEST_F(AsyncTest, GivesAnEmptyFutureAfterTheTimeout) {
    const tavlo::Capture log(tavlo::Category::UTIL);
    std::promise<bool> slept;
    std::optional<std::future<int>> result;
    const ev::Async<int> call(
        m_context,
        [&] {
            slept.set_value(interruptibleSleep(1000h));
            return 1;
        },
        callback(result), 30 * 24h);
    host::shiftClocks(0s, 29 * 24h);
    m_context.processEvents();
    EXPECT_FALSE(call.isDone());
    host::shiftClocks(0s, 24h);
    runUntil(result);
    EXPECT_FALSE(result->valid());
    EXPECT_TRUE(call.isDone());
    EXPECT_FALSE(slept.get_future().get()) << "the thread was asked to stop";
    EXPECT_TRUE(log.contains("ev::Async -- cancelling thread and orphaning: Async_0x"));
}

TEST_F(AsyncTest, CallbackNeverComesAfterTheEnd) {
    using Call = std::unique_ptr<ev::Async<void>>;
    const struct {
        const char* what;
        std::function<void(Call&)> end;
    } cases[] = {
        {"cancel", [](Call& call) { call->cancel(); }},
        {"cancelAndWait", [](Call& call) { call->cancelAndWait(); }},
        {"destroy", [](Call& call) { call.reset(); }},
    };
    for (const auto& [what, end] : cases) {
        for (const bool hasResult : {false, true}) {
            bool called = false;
            std::promise<void> returned;
            auto call = std::make_unique<ev::Async<void>>(
                m_context,
                [&returned, hasResult] {
                    if (!hasResult)
                        interruptibleSleep(1h);
                    returned.set_value();
                },
                [&](std::future<void>) { called = true; }, 0ms);
            while (hasResult && !call->isDone())
                std::this_thread::yield();
            end(call);
            EXPECT_TRUE(!call || call->isDone()) << what;
            returned.get_future().wait();
            m_context.processEvents();
            EXPECT_FALSE(called) << what << hasResult;
        }
    }
}

TEST_F(AsyncTest, CallbackMayDestroyTheCall) {
    std::unique_ptr<ev::Async<int>> call;
    bool called = false;
    call = std::make_unique<ev::Async<int>>(
        m_context, [] { return 1; },
        [&](std::future<int>) {
            call.reset();
            called = true;
        },
        0ms);
    while (!called)
        m_context.exec({1ms});
}

}  // namespace
