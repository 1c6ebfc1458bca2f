#pragma once

#include <cstddef>
#include <list>
#include <memory>
#include <string>
#include <utility>

#include "runtime/task.h"
#include "runtime/thread.h"

// Runs tasks that block side by side, on no more threads than it may have and than there is
// work for. What a task throws is logged.
class CThreadPool {
public:
    explicit CThreadPool(size_t maxThreads, std::string threadName = {});
    // Asks running tasks to stop, waits for them, and drops the others.
    ~CThreadPool() { stop(true); }

    void enqueue(Task task);
    // Tasks wait until the pool has been started.
    void start();
    // For good: each thread ends after its task, and `now` asks the task to stop.
    void stop(bool now);
    // Drops the tasks that haven't begun.
    void clear();
    // For running tasks that don't hear that they are to stop: they end on their own, with all that
    // they hold, and nobody waits for them any more.
    void abandon();

private:
    struct Work;

    void provideThreads(size_t tasks);

    const size_t m_maxThreads;
    const std::string m_threadName;
    const std::shared_ptr<Work> m_work;
    std::list<CThread> m_threads;
};
