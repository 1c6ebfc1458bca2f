#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "host/wait.h"
#include "runtime/clocks.h"
#include "runtime/gate.h"
#include "runtime/signals.h"
#include "runtime/task.h"
#include "runtime/task_ring.h"

namespace ev {

// Ends the queue that it is thrown on, with an exit code. It has no base class, so that no
// handler for std::exception stops it.
class ExitException {
public:
    ExitException(int code, std::string text) : m_code(code), m_text(std::move(text)) {}
    virtual ~ExitException() = default;
    int code() const { return m_code; }
    const std::string& text() const { return m_text; }

private:
    int m_code;
    std::string m_text;
};

// Work for one thread, now or later. Any thread may hand it in; it runs in the order in which
// it came. Who runs the queue is up to the derived class.
class Queue {
public:
    // Tells one delayed call from all others.
    using DelayedId = std::pair<int64_t, uint64_t>;

    // Where timers and delegators, which may outlive the queue, find it.
    struct Link {
        explicit Link(Queue& target) : queue(target) {}
        Gate gate;
        Queue& queue;
    };

    Queue();
    virtual ~Queue();
    Queue(const Queue&) = delete;
    Queue& operator=(const Queue&) = delete;

    // Never runs the call at once. One that the queue doesn't come to is destroyed with it.
    virtual void enqueue(Task run) = 0;
    virtual bool isProcessingThread() const = 0;

    // A delay of 0 or less is none.
    DelayedId postDelayed(Task run, int64_t milliseconds);
    void cancelDelayed(DelayedId id);
    // 0: one is due. -1: there is none.
    int msUntilNextDelayed() const;

    // Waits until all that stands in the queue has run. Not for the queue's own thread. False
    // when the wait is over, the queue ends, or the calling thread is asked to stop.
    bool waitForFlush(const host::Wait& wait = {});

    const std::shared_ptr<Link>& link() const { return m_link; }

    // Emitted when the queue ends. It takes and runs nothing any more.
    signals::signal<> eventDestroyed;

protected:
    // Asks for a call of processDelayedEvents() on the queue's thread within this time. Comes
    // from any thread; what was asked for before still holds.
    virtual void scheduleDelayedCallback(int64_t milliseconds) = 0;
    // Runs what is due and asks for the next call.
    void processDelayedEvents();
    // For a loop that looks at msUntilNextDelayed() by itself.
    void runDelayedEvents();

    // Every derived class calls this first in its destructor: no timer or delegator on another
    // thread reaches the queue any more.
    void retire() { m_link->gate.close(); }

private:
    static constexpr int64_t never = std::numeric_limits<int64_t>::max();
    using Delayed = std::map<DelayedId, Task>;  // by the time when it is due

    Task takeDue(int64_t now);
    Task take(Delayed::iterator delayed);

    const std::shared_ptr<Link> m_link;
    std::mutex m_mutex;
    Delayed m_delayed;
    uint64_t m_lastDelayed = 0;
    std::atomic<int64_t> m_earliest = never;  // of m_delayed, to be read without the lock
};

// The queue of a thread that does nothing else:
//
//     CThread m_thread;   // last
//     m_thread.start("worker", [this] { m_queue.exec(); });
//
// An exception that leaves an event leaves exec() too. What stands behind that event stays in
// the queue.
class RunnableQueue : public Queue {
public:
    static constexpr int stopped = 0x7ffffffe;
    static constexpr int timedOut = std::numeric_limits<int>::max();

    ~RunnableQueue() override;

    // Runs events until the thread is asked to stop (`stopped`), the wait is over (`timedOut`)
    // or an event throws an ExitException, whose code it returns.
    int exec(const host::Wait& wait = {});

    // Runs what is ready now, for a thread that also waits for other things.
    void processEvents(const host::Wait& wait = {});

    void enqueue(Task run) override;
    bool isProcessingThread() const override;

    // Makes exec() look at everything again.
    void wake();

protected:
    void scheduleDelayedCallback(int64_t milliseconds) override;

private:
    class Processing;

    template <class MayGoOn>
    void runReady(MayGoOn mayGoOn);
    void takeIncoming(std::chrono::milliseconds time);

    std::mutex m_mutex;
    std::condition_variable m_wakeUp;
    TaskRing m_incoming;  // from other threads
    std::atomic<bool> m_hasIncoming = false;
    bool m_waiting = false;
    bool m_woken = false;

    std::atomic<std::thread::id> m_thread;  // the one that runs events, if any
    TaskRing m_ready;                       // only for that thread
};

}  // namespace ev
