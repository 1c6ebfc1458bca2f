#pragma once

#include <chrono>
#include <cstdint>
#include <limits>

#include "runtime/distinct_type.h"

// The program's time. Everything that waits or stamps asks here, so a test that shifts the
// clocks (host/clock.h) moves timers, time-outs and stored times together.
namespace clocks {

struct secTag;
using Seconds = DistinctType<int64_t, secTag>;

// Since 1970, UTC.
Seconds wallSeconds();
int64_t wallMilliseconds();
int64_t wallMicroseconds();

// Since the machine started; never set back.
Seconds monotonicSeconds();
int64_t monotonicMilliseconds();
int64_t monotonicMicroseconds();

// Seconds that local time is ahead of UTC, folded into ±43200.
int utcOffsetSeconds();

// Where a wait ends. Whoever waits sleeps slice by slice, and so notices within 250 ms when a
// test shifts the clocks or a flag has been set without a wake-up:
//
//     clocks::Deadline deadline(timeout);
//     while (!m_done && !deadline.isPassed())
//         m_changed.wait_for(lock, deadline.slice());
class Deadline {
public:
    // From now. Negative, or more than the clock can count: never.
    explicit Deadline(int64_t milliseconds);

    bool isPassed() const { return m_end != never && monotonicMicroseconds() >= m_end; }
    std::chrono::microseconds slice() const;

private:
    static constexpr int64_t never = std::numeric_limits<int64_t>::max();

    int64_t m_end;
};

}  // namespace clocks
