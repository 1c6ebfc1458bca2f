#include "runtime/thread_pool.h"

#include <utility>

void CThreadPool::enqueue(Task task) {
    const std::lock_guard lock(m_mutex);
    if (m_state == Started)
        provideThreads(m_tasks.size() + 1);
    m_tasks.push_back(std::move(task));
    m_changed.notify_one();
}

void CThreadPool::start() {
    const std::lock_guard lock(m_mutex);
    if (m_state != Waiting)
        return;
    m_state = Started;
    provideThreads(m_tasks.size());
}

void CThreadPool::stop(bool now) {
    const std::lock_guard lock(m_mutex);
    m_state = Stopped;
    m_changed.notify_all();
    if (now)
        for (CThread& thread : m_threads)
            thread.requestStop();
}

void CThreadPool::clear() {
    std::deque<Task> dropped;
    const std::lock_guard lock(m_mutex);
    dropped.swap(m_tasks);
}

void CThreadPool::provideThreads(size_t tasks) {
    while (m_idle < tasks && m_threads.size() < m_maxThreads) {
        std::list<CThread> started(1);
        started.front().start([this] { work(); });
        m_threads.splice(m_threads.end(), started);
        ++m_idle;
    }
}

void CThreadPool::work() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        m_changed.wait(lock, [this] { return m_state == Stopped || !m_tasks.empty(); });
        if (m_state == Stopped)
            return;
        Task task = std::move(m_tasks.front());
        m_tasks.pop_front();
        --m_idle;
        lock.unlock();
        runLogged(task);
        task = {};
        lock.lock();
        ++m_idle;
    }
}
