#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "runtime/event_queue.h"
#include "runtime/signals.h"

namespace ev {

// Calls back on its queue's thread when time has passed, once or again and again.
//
//     m_timer = context.createTimer();
//     m_timer->eventFired.connect(&m_slots, [this] { checkIn(); });
//     m_timer->restart(30'000);
//
// Any thread may use and destroy it. A repeating timer counts its interval from the end of the
// last call.
class Timer {
public:
    explicit Timer(Queue& queue, int64_t interval = 1000, bool singleShot = false);
    ~Timer();
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    void restart(int64_t milliseconds);  // from now; below 2 counts as 1
    void start();
    void stop();
    void setSingleShot(bool singleShot);
    void setName(std::string name);  // appears in the log, each time when it fires,
    void setLogFiring(bool log);     // unless that isn't wanted
    bool isPending() const;          // started, and not over

    signals::signal<Timer*> eventTimerFired;  // for slots that serve several timers
    signals::signal<> eventFired;             // right after that

private:
    struct Shared;
    std::shared_ptr<Shared> m_shared;
};

}  // namespace ev
