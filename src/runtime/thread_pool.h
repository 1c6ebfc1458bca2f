#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <list>
#include <mutex>

#include "runtime/task.h"
#include "runtime/thread.h"

// Runs tasks that block side by side, on no more threads than it may have and than there is
// work for. What a task throws is logged.
class CThreadPool {
public:
    explicit CThreadPool(size_t maxThreads) : m_maxThreads(maxThreads) {}
    // Asks running tasks to stop, waits for them, and drops the others.
    ~CThreadPool() { stop(true); }

    void enqueue(Task task);
    // Tasks wait until the pool has been started.
    void start();
    // For good: each thread ends after its task, and `now` asks the task to stop.
    void stop(bool now);
    // Drops the tasks that haven't begun.
    void clear();

private:
    void provideThreads(size_t tasks);
    void work();

    const size_t m_maxThreads;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<Task> m_tasks;
    enum { Waiting, Started, Stopped } m_state = Waiting;
    size_t m_idle = 0;
    std::list<CThread> m_threads;
};
