#include "runtime/event_queue.h"

#include <algorithm>
#include <future>
#include <stdexcept>
#include <stop_token>

#include "log/log.h"
#include "runtime/thread.h"

namespace ev {

Queue::Queue() : m_link(std::make_shared<Link>(*this)) {}

Queue::~Queue() {
    retire();
    eventDestroyed.emit();
}

Queue::DelayedId Queue::postDelayed(Task run, int64_t milliseconds) {
    if (milliseconds <= 0) {
        enqueue(std::move(run));
        return {};
    }
    const int64_t now = clocks::monotonicMicroseconds();
    const int64_t due = now + std::min(milliseconds, (never - 1 - now) / 1000) * 1000;
    DelayedId id;
    {
        const std::lock_guard lock(m_mutex);
        id = {due, ++m_lastDelayed};
        m_delayed.emplace(id, std::move(run));
        if (due >= m_earliest)
            return id;
        m_earliest = due;
    }
    scheduleDelayedCallback(milliseconds);
    return id;
}

void Queue::cancelDelayed(DelayedId id) {
    Task cancelled;  // destroyed without the lock
    const std::lock_guard lock(m_mutex);
    if (const auto found = m_delayed.find(id); found != m_delayed.end())
        cancelled = take(found);
}

int Queue::msUntilNextDelayed() const {
    const int64_t due = m_earliest;
    if (due == never)
        return -1;
    const int64_t left = std::max<int64_t>(0, due - clocks::monotonicMicroseconds());
    return static_cast<int>(
        std::min<int64_t>((left + 999) / 1000, std::numeric_limits<int>::max()));
}

bool Queue::waitForFlush(const host::Wait& wait) {
    std::promise<void> marker;
    const std::future<void> reached = marker.get_future();
    enqueue([marker = std::move(marker)]() mutable { marker.set_value(); });

    return !host::waitUntil({{wait.limit, &AThread::current().stopFlag()}}, [&](auto slice) {
        return reached.wait_for(slice) == std::future_status::ready;
    });
}

void Queue::processDelayedEvents() {
    // Also after an exception: whoever runs the queue may go on.
    struct AskForNext {
        Queue& queue;
        ~AskForNext() {
            if (const int milliseconds = queue.msUntilNextDelayed(); milliseconds >= 0)
                queue.scheduleDelayedCallback(milliseconds);
        }
    } askForNext{*this};
    runDelayedEvents();
}

void Queue::runDelayedEvents() {
    if (m_earliest == never)
        return;
    // What falls due meanwhile comes later, or a fast timer would hold up everything else.
    const int64_t now = clocks::monotonicMicroseconds();
    while (Task run = takeDue(now))
        run();
}

Task Queue::takeDue(int64_t now) {
    const std::lock_guard lock(m_mutex);
    const auto first = m_delayed.begin();
    return first != m_delayed.end() && first->first.first <= now ? take(first) : Task();
}

Task Queue::take(Delayed::iterator delayed) {
    Task run = std::move(delayed->second);
    m_delayed.erase(delayed);
    m_earliest = m_delayed.empty() ? never : m_delayed.begin()->first.first;
    return run;
}

// Makes the calling thread the one that runs the queue's events. An event may do that again.
class RunnableQueue::Processing {
public:
    Processing(RunnableQueue& queue, const char* function) : m_thread(queue.m_thread) {
        const auto self = std::this_thread::get_id();
        m_isOuter = m_thread.compare_exchange_strong(m_previous, self);
        if (!m_isOuter && m_previous != self)
            throw std::runtime_error(std::string("ev::RunnableQueue::") + function +
                                     " -- already process events in some other thread.");
    }
    ~Processing() {
        if (m_isOuter)
            m_thread = std::thread::id();
    }
    Processing(const Processing&) = delete;
    Processing& operator=(const Processing&) = delete;

private:
    std::atomic<std::thread::id>& m_thread;
    std::thread::id m_previous;
    bool m_isOuter;
};

RunnableQueue::~RunnableQueue() {
    retire();
}

int RunnableQueue::exec(const host::Wait& wait) {
    const Processing processing(*this, "exec");
    const AThread& self = AThread::current();
    const std::stop_callback wakeWhenStopped(self.stopToken(), [this] { wake(); });
    const host::Waiting waiting(wait);
    const auto mayGoOn = [&] { return !self.isStopRequested() && !waiting.over(); };
    try {
        while (mayGoOn()) {
            runReady(mayGoOn);
            if (m_ready.isEmpty())
                takeIncoming(std::min(
                    waiting.slice(),
                    host::Waiting({std::chrono::milliseconds(msUntilNextDelayed())}).slice()));
        }
    } catch (const ExitException& exit) {
        LOGF(UTIL, NOTICE, "ev::RunnableQueue::exec -- ExitException -- (%d) %s", exit.code(),
             exit.text().c_str());
        return exit.code();
    } catch (const std::exception& error) {
        LOGF(UTIL, ERROR, "ev::RunnableQueue::exec -- exception -- %s -- throwing", error.what());
        throw;
    }
    return self.isStopRequested() ? stopped : timedOut;
}

void RunnableQueue::processEvents(const host::Wait& wait) {
    const Processing processing(*this, "processEvents");
    const host::Waiting waiting(wait);
    // Also after an exception: the caller may go on and wait for other things.
    struct AskForRest {
        RunnableQueue& queue;
        ~AskForRest() {
            if (!queue.m_ready.isEmpty() || queue.m_hasIncoming)
                queue.scheduleDelayedCallback(0);
        }
    } askForRest{*this};
    if (m_ready.isEmpty())
        takeIncoming({});
    runReady([&] { return !waiting.over(); });
}

// What the events post comes the next time, so that delayed ones get their turn.
template <class MayGoOn>
void RunnableQueue::runReady(MayGoOn mayGoOn) {
    for (size_t left = m_ready.size(); left > 0 && !m_ready.isEmpty() && mayGoOn(); --left)
        m_ready.take()();
    runDelayedEvents();
}

void RunnableQueue::enqueue(Task run) {
    // The queue's own thread needs no lock, unless it would overtake the call of another.
    if (isProcessingThread() && !m_hasIncoming.load(std::memory_order_relaxed)) {
        m_ready.add(std::move(run));
        return;
    }
    // As soon as the event has run, the queue may go: it waits for this visit.
    const auto alive = link();
    const Gate::Visit visit(alive->gate);
    std::unique_lock lock(m_mutex);
    m_incoming.add(std::move(run));
    m_hasIncoming.store(true, std::memory_order_relaxed);
    const bool isWaiting = std::exchange(m_waiting, false);
    lock.unlock();  // or the woken thread would have to wait for it
    if (isWaiting)
        m_wakeUp.notify_one();
}

bool RunnableQueue::isProcessingThread() const {
    return m_thread.load(std::memory_order_relaxed) == std::this_thread::get_id();
}

void RunnableQueue::wake() {
    const std::lock_guard lock(m_mutex);
    m_woken = true;
    m_wakeUp.notify_one();
}

void RunnableQueue::scheduleDelayedCallback(int64_t) {
    wake();
}

// Refills the empty list of ready calls, for which it waits if there is time.
void RunnableQueue::takeIncoming(std::chrono::milliseconds time) {
    std::unique_lock lock(m_mutex);
    if (m_incoming.isEmpty() && !m_woken && time.count() > 0) {
        m_waiting = true;
        m_wakeUp.wait_for(lock, time);
        m_waiting = false;
    }
    m_woken = false;
    std::swap(m_ready, m_incoming);
    m_hasIncoming.store(false, std::memory_order_relaxed);
}

}  // namespace ev
