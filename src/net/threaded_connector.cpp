#include "net/threaded_connector.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <set>

#include "runtime/clocks.h"
#include "runtime/thread.h"
#include "runtime/thread_pool.h"
#include "socket/socket_watch.h"

namespace net {
namespace {

// What is thrown is logged.
template <class Call>
void attempt(Call call) try {
    call();
} catch (const std::exception& error) {
    LOG(SOCK_PROXY, ERROR) << "exception -- " << error.what();
}

}  // namespace

// What the threads share. One that is left behind keeps it alive and finds it cancelled.
class ThreadedConnector::Run {
public:
    Run(Jobs jobs, const Limits& limits, std::chrono::milliseconds time, size_t threads,
        OnResult onResult, OnIdle onIdle)
        : m_limits(limits),
          m_time({time, &m_cancelled}),
          m_onResult(std::move(onResult)),
          m_onIdle(std::move(onIdle)),
          m_pending(std::move(jobs)),
          m_working(threads) {}

    void work() {
        while (const auto next = takeNext()) {
            report(*next->job, connect(*next->job, next->share));
            const std::lock_guard lock(m_mutex);
            m_atWork.erase(m_atWork.find(next->rank));
            if (next->job.get() == m_leader)
                m_leader = nullptr;
            m_changed.notify_all();
        }
        const std::lock_guard lock(m_mutex);
        --m_working;
        m_changed.notify_all();
    }

    void add(std::shared_ptr<ConnectJob> job, size_t rank) {
        const std::lock_guard lock(m_mutex);
        m_pending.emplace(rank, std::move(job));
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
        AThread::waitFor(m_changed, lock, m_time,
                         [this] { return m_working == 0 || m_cancelled || SocketWatch::over(); });
    }

    // Cancelled before. No callback runs any more. False when some jobs don't come back.
    bool waitForJobs() {
        {
            const std::lock_guard lastReport(m_resultMutex);
        }
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return !m_isAsking; });
        return !host::waitFor(m_changed, lock, {{m_limits.patience}},
                              [this] { return m_working == 0; });
    }

private:
    struct Next {
        std::shared_ptr<ConnectJob> job;
        size_t rank;
        std::chrono::milliseconds share;  // that it may take
    };

    // None when the thread has nothing more to do.
    std::optional<Next> takeNext() {
        std::unique_lock lock(m_mutex);
        while (!m_cancelled) {
            const auto next = std::ranges::find_if(
                m_pending, [this](const auto& entry) { return mayStart(entry.first); });
            if (next != m_pending.end()) {
                const size_t rank = *m_atWork.insert(next->first);
                m_leader = next->second.get();
                m_lastStart = clocks::monotonicMicroseconds();
                Next taken{std::move(next->second), rank, shareOf(rank)};
                m_pending.erase(next);
                return taken;
            }
            if (!m_isAsking && askForMore(lock))
                continue;
            if (!m_isAsking && m_pending.empty())
                break;
            m_changed.wait_for(lock, std::chrono::milliseconds(100));  // or another rank's turn
        }
        return {};
    }

    bool mayStart(size_t rank) const {
        const auto isOver = [](int64_t start, std::chrono::microseconds time) {
            return clocks::monotonicMicroseconds() - start >= time.count();
        };
        const size_t beside = m_atWork.count(rank);
        const bool isLed = beside > 0 && m_leader && !isOver(m_lastStart, m_limits.lead);
        if (beside == m_limits.threads || isLed)
            return false;
        const bool isFirst = !m_isAsking && !willAsk() && m_pending.begin()->first == rank &&
                             (m_atWork.empty() || *m_atWork.begin() >= rank);
        return isFirst || isOver(m_start, m_limits.headStart * int64_t(rank));
    }

    bool willAsk() const { return m_onIdle && m_hasNewJobs; }

    // Leaves as much for each that has to wait for this one, and for jobs that are still to come.
    std::chrono::milliseconds shareOf(size_t rank) const {
        const size_t rounds = (m_pending.count(rank) + m_limits.threads - 1) / m_limits.threads;
        const std::chrono::milliseconds left = m_time.rest().limit;
        return left.count() < 0 ? left : left / int64_t(rounds + willAsk());
    }

    // Whether there are more jobs, which another thread may have taken already.
    bool askForMore(std::unique_lock<std::mutex>& lock) {
        if (!willAsk())
            return false;
        m_hasNewJobs = false;
        m_isAsking = true;
        lock.unlock();
        attempt([&] { m_onIdle(m_cancelled); });
        lock.lock();
        m_isAsking = false;
        m_changed.notify_all();
        return m_hasNewJobs;
    }

    int connect(ConnectJob& job, std::chrono::milliseconds share) {
        const SocketWatch watch({share, &m_cancelled});
        int result = Failed;
        attempt([&] { result = job.Connect({m_limits.eachJob, &m_cancelled}); });
        return result;
    }

    void report(ConnectJob& job, int result) {
        const std::lock_guard lock(m_resultMutex);
        if (!m_cancelled)
            attempt([&] { m_onResult(job, result); });
    }

    const Limits m_limits;
    const host::Waiting m_time;  // for all
    const int64_t m_start = clocks::monotonicMicroseconds();
    const OnResult m_onResult;
    const OnIdle m_onIdle;

    std::mutex m_resultMutex;  // held while a result is reported
    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    Jobs m_pending;
    std::multiset<size_t> m_atWork;        // the ranks of the jobs
    const ConnectJob* m_leader = nullptr;  // the job that began last, as long as it is at work
    int64_t m_lastStart = 0;               // of a job
    size_t m_working;                      // threads
    bool m_isAsking = false;
    bool m_hasNewJobs = true;  // since the last question
    host::AbortFlag m_cancelled = false;
};

void ThreadedConnector::addJob(std::shared_ptr<ConnectJob> job, size_t rank) {
    if (m_run)
        m_run->add(std::move(job), rank);
    else
        m_pending.emplace(rank, std::move(job));
}

void ThreadedConnector::run(const Limits& limits, OnResult onResult, OnIdle onIdle) {
    TRACE(SOCK_PROXY, DBG3, "net::ThreadedConnector::run");
    // A rank whose jobs all hang mustn't keep the next from its turn.
    const size_t ranks = m_pending.empty() ? 1 : m_pending.rbegin()->first + 1;
    const size_t threads = limits.threads * ranks;
    const SocketWatch watch(limits.all);
    m_run = std::make_shared<Run>(std::exchange(m_pending, {}), limits, watch.share(1).limit,
                                  threads, std::move(onResult), std::move(onIdle));
    CThreadPool pool(threads, "thrded-cntr");
    for (size_t i = 0; i < threads; ++i)
        pool.enqueue([run = m_run] { run->work(); });
    pool.start();

    m_run->waitForEnd();
    m_run->cancel();
    if (!m_run->waitForJobs())
        pool.abandon();
    m_run.reset();
}

void ThreadedConnector::shutdown() {
    m_run->cancel();
}

}  // namespace net
