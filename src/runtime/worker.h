#pragma once

#include <atomic>
#include <limits>
#include <string>
#include <utility>

#include "runtime/event_queue.h"
#include "runtime/thread.h"

// Does one task after the other on a thread of its own, which the first one starts. As a member it
// stands last:
//
//     Worker m_worker{"accounts"};
//     ...
//     if (!m_worker.perform([this] { listAccounts(); }, 100))
//         throw std::runtime_error("too many requests");
//
// Exceptions that leave a task are logged. The destructor asks the thread to stop, and drops what
// still waits.
class Worker {
public:
    explicit Worker(std::string name) : m_name(std::move(name)) {}

    // False: it has so many already that it doesn't take this one. Only one thread may call.
    bool perform(Task task, int mostTasks = std::numeric_limits<int>::max());
    bool isIdle() const { return m_tasks == 0; }

private:
    const std::string m_name;
    std::atomic<int> m_tasks = 0;  // with the one that runs
    ev::RunnableQueue m_queue;
    CThread m_thread;  // last
};
