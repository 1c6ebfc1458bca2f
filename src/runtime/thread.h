#pragma once

#include <atomic>
#include <chrono>
#include <concepts>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "host/thread.h"
#include "host/wait.h"
#include "runtime/task.h"

// What a thread knows of itself: its name and whether it has been asked to end. Every thread
// has one, also those that the program didn't start.
class AThread : public std::enable_shared_from_this<AThread> {
public:
    static AThread& current();
    static std::string currentName();
    static void setCurrentName(std::string_view name);

    // Waits on a condition until something is true. Cancelled as soon as the calling thread is
    // asked to stop, which it hears without a poll.
    template <class Lock, std::predicate IsTrue>
    static host::ErrorCode waitFor(std::condition_variable_any& changed, Lock& lock,
                                   const host::Waiting& waiting, IsTrue isTrue);

    // Once, at the start of main: names the thread and seeds rand().
    static void initMainThread();

    std::string getName() const;
    void requestStop();
    bool isStopRequested() const { return m_stop; }
    bool isRunning() const { return m_running; }

    // For calls that take an abort flag.
    const host::AbortFlag& stopFlag() const { return m_stop; }
    // For a wait of one's own that a std::stop_callback can wake.
    std::stop_token stopToken() const { return m_stopSource.get_token(); }

private:
    friend class CThread;

    void setName(std::string_view name);
    void end();
    bool waitForEnd(const host::Wait& wait);

    host::AbortFlag m_stop = false;
    std::stop_source m_stopSource;
    mutable std::mutex m_mutex;  // for the name and the end
    std::string m_name;
    std::atomic<bool> m_running = true;
    std::condition_variable m_ended;
};

// Sleeps the calling thread. False as soon as it is asked to stop.
bool interruptibleSleep(std::chrono::milliseconds time);

template <class Lock, std::predicate IsTrue>
host::ErrorCode AThread::waitFor(std::condition_variable_any& changed, Lock& lock,
                                 const host::Waiting& waiting, IsTrue isTrue) {
    const AThread& self = current();
    bool isThere = false;
    const host::ErrorCode over = host::waitUntil(waiting, [&](auto slice) {
        isThere = changed.wait_for(lock, self.stopToken(), slice, isTrue);
        return isThere || self.isStopRequested();
    });
    return isThere ? host::Error::None : over ? over : host::ErrorCode(host::Error::Cancelled);
}

// Runs the outermost call of a thread: what it throws is logged and goes no further.
void runLogged(Task& call);

// A thread that belongs to an object. It is that object's last member, so that it has ended
// before the others die:
//
//     CThread m_thread;
//     ...
//     m_thread.start("reader", [this] { readAll(); });
//
// The destructor asks the thread to stop and waits for it, without limit. The body sees the
// request in AThread::current().isStopRequested(), and interruptibleSleep() and queues end at
// once. An exception that leaves the body is logged and ends the thread only.
class CThread {
public:
    CThread() = default;
    ~CThread();
    CThread(const CThread&) = delete;
    CThread& operator=(const CThread&) = delete;

    // Throws std::runtime_error when it runs already or the system has no thread to give. A
    // thread that has ended may be started again.
    // A stack size of 0 is the system's usual one.
    void start(Task body) { start({}, std::move(body)); }
    void start(std::string_view name, Task body, size_t stackSize = 0);

    void requestStop();
    // Whether it has ended. False when the wait is over, and on the thread itself.
    bool wait(const host::Wait& wait = {});
    bool isRunning() const;

    // Lets the thread end on its own, with everything its body holds. The body must not refer
    // to the object that started it.
    void abandon();

private:
    std::shared_ptr<AThread> self() const;

    mutable std::mutex m_mutex;
    std::shared_ptr<AThread> m_self;  // none before the first start
    host::Thread m_thread;
};
