/*
 * Emits a timer's signals from delayed calls on an event queue. The calls hold the shared state
 * instead of the timer, so one that comes after the timer's death finds the gate closed and
 * returns. Each call carries the number of its start, and both scheduling and cancelling raise
 * that number, which makes older calls void. A repeating timer posts its next call after the slots
 * have run, so their time adds to the interval.
 */
#include "runtime/timer.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "log/log.h"

namespace ev {

// What the queue's delayed calls refer to: it outlives the timer.
struct Timer::Shared : std::enable_shared_from_this<Shared> {
    Shared(Timer& owner, Queue& target, int64_t milliseconds, bool once)
        : timer(owner), queue(target.link()), interval(milliseconds), singleShot(once) {}

    void schedule();
    void cancel();
    void fire(uint64_t firedStart);

    Timer& timer;  // only inside the gate
    Gate gate;
    const std::shared_ptr<Queue::Link> queue;

    std::mutex mutex;
    int64_t interval;
    bool singleShot;
    std::string name;
    bool logFiring = true;
    bool active = false;
    uint64_t starts = 0;  // tells a call of an earlier start, already on its way
    Queue::DelayedId delayed;
};

// The caller holds the mutex, so a call that comes at once waits in fire() until delayed is set.
// An interval of 0 or less is posted as 1.
void Timer::Shared::schedule() {
    if (const Gate::Visit visit{queue->gate})
        delayed = queue->queue.postDelayed(
            [self = shared_from_this(), start = ++starts] { self->fire(start); },
            std::max<int64_t>(interval, 1));
}

void Timer::Shared::cancel() {
    active = false;
    // For a call that can't be cancelled any more: if start 1 is under way, restart() counts to 2
    // here and posts 3, and 1 is ignored.
    ++starts;
    if (const Gate::Visit visit{queue->gate})
        queue->queue.cancelDelayed(delayed);
}

void Timer::Shared::fire(uint64_t firedStart) {
    const Gate::Visit visit(gate);
    if (!visit)
        return;
    {
        const std::lock_guard lock(mutex);
        if (firedStart != starts)
            return;
        // Set before the slots run: in them a single-shot timer is no longer pending, so start()
        // works.
        active = !singleShot;
        if (logFiring && !name.empty())
            LOGF(UTIL, DBG3, "Firing timer [%s] located at pointer [%p] with %zu slots",
                 name.c_str(), static_cast<void*>(&timer),
                 timer.eventTimerFired.connectionCount() + timer.eventFired.connectionCount());
    }

    // Also after an exception: whoever runs the queue may go on. The slots may have restarted,
    // stopped or destroyed the timer.
    struct Repeat {
        Shared& self;
        uint64_t start;
        ~Repeat() {
            const std::lock_guard lock(self.mutex);
            // Start 5, left alone, posts 6. If a slot called restart(), the count is 7 already and
            // nothing is posted twice.
            if (self.active && start == self.starts)
                self.schedule();
        }
    } repeat{*this, firedStart};
    // The mutex is free by now, since slots may call the timer's methods, which lock it.
    timer.eventTimerFired.emit(&timer);
    // A slot of the first signal may have destroyed the timer.
    if (const Gate::Visit isStillThere{gate})
        timer.eventFired.emit();
}

Timer::Timer(Queue& queue, int64_t interval, bool singleShot)
    : m_shared(std::make_shared<Shared>(*this, queue, interval, singleShot)) {}

Timer::~Timer() {
    m_shared->gate.close();
    stop();
}

void Timer::restart(int64_t milliseconds) {
    const std::lock_guard lock(m_shared->mutex);
    m_shared->cancel();
    m_shared->interval = milliseconds;
    m_shared->active = true;
    m_shared->schedule();
}

void Timer::start() {
    const std::lock_guard lock(m_shared->mutex);
    // Unlike restart(), this leaves a pending call at its time.
    if (std::exchange(m_shared->active, true))
        return;
    m_shared->schedule();
}

void Timer::stop() {
    const std::lock_guard lock(m_shared->mutex);
    m_shared->cancel();
}

void Timer::setSingleShot(bool singleShot) {
    const std::lock_guard lock(m_shared->mutex);
    // Read when the timer fires, so it also holds for a call already posted.
    m_shared->singleShot = singleShot;
}

void Timer::setName(std::string name) {
    const std::lock_guard lock(m_shared->mutex);
    m_shared->name = std::move(name);
}

void Timer::setLogFiring(bool log) {
    const std::lock_guard lock(m_shared->mutex);
    m_shared->logFiring = log;
}

bool Timer::isPending() const {
    const std::lock_guard lock(m_shared->mutex);
    return m_shared->active;
}

}  // namespace ev
