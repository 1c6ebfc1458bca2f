#pragma once

#include <memory>

#include "runtime/call_delegator.h"
#include "runtime/event_queue.h"
#include "runtime/timer.h"

namespace ev {

// Brings calls to the thread of a queue. It may die on any thread, and waits there for a call
// that runs on the queue's.
class CallDelegator : public ::CallDelegator {
public:
    explicit CallDelegator(Queue& queue);
    ~CallDelegator() override;
    CallDelegator(const CallDelegator&) = delete;
    CallDelegator& operator=(const CallDelegator&) = delete;

    std::shared_ptr<Handle> handle() const override;

private:
    class QueueHandle;
    std::shared_ptr<QueueHandle> m_handle;
};

// What a component is given to run on a thread: its queue, and timers and delegators on it.
class ContextInterface {
public:
    virtual ~ContextInterface() = default;

    // Repeats every second until told otherwise.
    virtual std::unique_ptr<Timer> createTimer() = 0;
    virtual std::unique_ptr<::CallDelegator> createCallDelegator() = 0;
    virtual ::CallDelegator& getCallDelegator() = 0;
    virtual Queue& getQueue() = 0;
};

// The context of any queue.
class Context : public ContextInterface {
public:
    explicit Context(Queue& queue) : m_queue(queue), m_delegator(queue) {}

    std::unique_ptr<Timer> createTimer() override { return std::make_unique<Timer>(m_queue); }
    std::unique_ptr<::CallDelegator> createCallDelegator() override {
        return std::make_unique<CallDelegator>(m_queue);
    }
    ::CallDelegator& getCallDelegator() override { return m_delegator; }
    Queue& getQueue() override { return m_queue; }

private:
    Queue& m_queue;
    CallDelegator m_delegator;
};

// A queue to run, with its context.
class RunnableContext : public RunnableQueue, public Context {
public:
    RunnableContext() : Context(static_cast<Queue&>(*this)) {}
    ~RunnableContext() override { retire(); }
};

}  // namespace ev
