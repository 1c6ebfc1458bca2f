/*
 * Runs queued tasks on threads that it adds when tasks outnumber idle threads, up to a limit.
 * Queue, state and idle count lie in a Work that the pool shares with its threads, so an abandoned
 * thread can still finish after the pool has gone. A stopped pool stays stopped, as start() acts
 * on Waiting only.
 */
#include "runtime/thread_pool.h"

#include <condition_variable>
#include <deque>
#include <mutex>

// What the threads share, also those that are left behind. The mutex is for the list of them, too.
struct CThreadPool::Work {
    void run();

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<Task> tasks;
    enum { Waiting, Started, Stopped } state = Waiting;
    size_t idle = 0;
};

void CThreadPool::Work::run() {
    std::unique_lock lock(mutex);
    for (;;) {
        changed.wait(lock, [this] { return state == Stopped || !tasks.empty(); });
        if (state == Stopped)
            return;
        Task task = std::move(tasks.front());
        tasks.pop_front();
        --idle;
        lock.unlock();
        runLogged(task);
        // Captures die before the lock is taken again: their destructors may call the pool, which
        // locks the same mutex.
        task = {};
        lock.lock();
        ++idle;
    }
}

CThreadPool::CThreadPool(size_t maxThreads, std::string threadName)
    : m_maxThreads(maxThreads),
      m_threadName(std::move(threadName)),
      m_work(std::make_shared<Work>()) {}

void CThreadPool::enqueue(Task task) {
    const std::lock_guard lock(m_work->mutex);
    if (m_work->state == Work::Started)
        provideThreads(m_work->tasks.size() + 1);
    m_work->tasks.push_back(std::move(task));
    m_work->changed.notify_one();
}

void CThreadPool::start() {
    const std::lock_guard lock(m_work->mutex);
    if (m_work->state != Work::Waiting)
        return;
    m_work->state = Work::Started;
    provideThreads(m_work->tasks.size());
}

void CThreadPool::stop(bool now) {
    const std::lock_guard lock(m_work->mutex);
    m_work->state = Work::Stopped;
    m_work->changed.notify_all();
    if (now)
        for (CThread& thread : m_threads)
            thread.requestStop();
}

void CThreadPool::clear() {
    // Declared before the lock, so that the tasks are destroyed after it is released.
    std::deque<Task> dropped;
    const std::lock_guard lock(m_work->mutex);
    dropped.swap(m_work->tasks);
}

void CThreadPool::abandon() {
    stop(true);
    clear();
    for (CThread& thread : m_threads)
        thread.abandon();
}

void CThreadPool::provideThreads(size_t tasks) {
    // With 5 tasks, none idle and a limit of 3, this starts 3 threads.
    while (m_work->idle < tasks && m_threads.size() < m_maxThreads) {
        // Joins m_threads only once it runs: a start() that throws leaves list and count as they
        // were.
        std::list<CThread> started(1);
        started.front().start(m_threadName, [work = m_work] { work->run(); });
        m_threads.splice(m_threads.end(), started);
        ++m_work->idle;
    }
}
