#include "net/threaded_connector.h"

#include <condition_variable>
#include <mutex>
#include <vector>

#include "runtime/thread.h"
#include "socket/socket_watch.h"

namespace net {

// What the threads share. One that is left behind keeps it alive and finds it cancelled.
class ThreadedConnector::Run {
public:
    Run(std::deque<std::shared_ptr<ConnectJob>> jobs, const Limits& limits, OnResult onResult,
        OnIdle onIdle)
        : m_limits(limits),
          m_time(limits.all),
          m_onResult(std::move(onResult)),
          m_onIdle(std::move(onIdle)),
          m_pending(std::move(jobs)),
          m_working(limits.threads) {}

    void work() {
        std::chrono::milliseconds share;
        while (const auto job = next(share))
            report(*job, connect(*job, share));
        const std::lock_guard lock(m_mutex);
        --m_working;
        m_changed.notify_all();
    }

    void add(std::shared_ptr<ConnectJob> job) {
        const std::lock_guard lock(m_mutex);
        m_pending.push_back(std::move(job));
        m_hasNewJobs = true;
        m_changed.notify_all();
    }

    void cancel() {
        const std::lock_guard lock(m_mutex);
        m_cancelled = true;
        m_changed.notify_all();
    }

    void waitForEnd() {
        std::unique_lock lock(m_mutex);
        AThread::waitFor(m_changed, lock, m_time, [this] { return m_working == 0 || m_cancelled; });
    }

    // Cancelled before. No callback runs any more. False when some jobs don't come back.
    bool waitForJobs() {
        constexpr std::chrono::milliseconds patience(500);
        {
            const std::lock_guard lastReport(m_resultMutex);
        }
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return !m_isAsking; });
        return !host::waitFor(m_changed, lock, {{patience}}, [this] { return m_working == 0; });
    }

private:
    // None when the thread has nothing more to do. The share is the time that the job may take.
    std::shared_ptr<ConnectJob> next(std::chrono::milliseconds& share) {
        std::unique_lock lock(m_mutex);
        while (!m_cancelled) {
            if (!m_pending.empty()) {
                share = shareOfNext();
                auto job = std::move(m_pending.front());
                m_pending.pop_front();
                return job;
            }
            if (m_isAsking)
                m_changed.wait(lock);
            else if (!askForMore(lock))
                break;
        }
        return nullptr;
    }

    // Leaves as much for each that has to wait for this one, and for jobs that are still to come.
    std::chrono::milliseconds shareOfNext() const {
        const size_t rounds = (m_pending.size() + m_limits.threads - 1) / m_limits.threads;
        const bool willAsk = m_onIdle && m_hasNewJobs;
        const std::chrono::milliseconds left = m_time.rest().limit;
        return left.count() < 0 ? left : left / int64_t(rounds + willAsk);
    }

    // Whether there are more jobs, which another thread may have taken already.
    bool askForMore(std::unique_lock<std::mutex>& lock) {
        if (!m_onIdle || !m_hasNewJobs)
            return false;
        m_hasNewJobs = false;
        m_isAsking = true;
        lock.unlock();
        try {
            m_onIdle(m_cancelled);
        } catch (const std::exception& error) {
            LOG(SOCK_PROXY, ERROR) << "exception -- " << error.what();
        }
        lock.lock();
        m_isAsking = false;
        m_changed.notify_all();
        return m_hasNewJobs;
    }

    int connect(ConnectJob& job, std::chrono::milliseconds share) {
        const SocketWatch watch({share, &m_cancelled});
        try {
            return job.Connect({m_limits.eachJob, &m_cancelled});
        } catch (const std::exception& error) {
            LOG(SOCK_PROXY, ERROR) << "exception -- " << error.what();
            return Failed;
        }
    }

    void report(ConnectJob& job, int result) {
        const std::lock_guard lock(m_resultMutex);
        if (m_cancelled)
            return;
        try {
            m_onResult(job, result);
        } catch (const std::exception& error) {
            LOG(SOCK_PROXY, ERROR) << "exception -- " << error.what();
        }
    }

    const Limits m_limits;
    const host::Waiting m_time;  // for all
    const OnResult m_onResult;
    const OnIdle m_onIdle;

    std::mutex m_resultMutex;  // held while a result is reported
    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::deque<std::shared_ptr<ConnectJob>> m_pending;
    size_t m_working;  // threads
    bool m_isAsking = false;
    bool m_hasNewJobs = true;  // since the last question
    host::AbortFlag m_cancelled = false;
};

void ThreadedConnector::addJob(std::shared_ptr<ConnectJob> job) {
    if (m_run)
        m_run->add(std::move(job));
    else
        m_pending.push_back(std::move(job));
}

void ThreadedConnector::run(const Limits& limits, OnResult onResult, OnIdle onIdle) {
    TRACE(SOCK_PROXY, DBG3, "net::ThreadedConnector::run");
    m_run = std::make_shared<Run>(std::exchange(m_pending, {}), limits, std::move(onResult),
                                  std::move(onIdle));
    std::vector<CThread> threads(limits.threads);
    for (CThread& thread : threads)
        thread.start("thrded-cntr", [run = m_run] { run->work(); });

    m_run->waitForEnd();
    m_run->cancel();
    if (!m_run->waitForJobs()) {
        for (CThread& thread : threads) {
            if (thread.isRunning())
                thread.abandon();
        }
    }
    m_run.reset();
}

void ThreadedConnector::shutdown() {
    m_run->cancel();
}

}  // namespace net
