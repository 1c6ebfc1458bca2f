#pragma once

#include "runtime/context.h"
#include "runtime/thread.h"

// A context that runs on a thread of its own, for tests.
class TestContext : public ev::RunnableContext {
public:
    TestContext() {
        m_thread.start("context", [this] { exec(); });
    }
    ~TestContext() override { retire(); }

    // Returns when everything posted so far has run and every timer that was due has fired.
    void settle() {
        waitForFlush();
        waitForFlush();  // timers come after the calls that are ready
    }

private:
    CThread m_thread;
};
