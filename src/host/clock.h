#pragma once

#include <atomic>
#include <chrono>

#include "host/error.h"

// The system's clocks, for `log` and `runtime`; everybody else asks runtime/clocks.h.
namespace host {

std::chrono::microseconds wallTime();       // since 1970, UTC
std::chrono::microseconds monotonicTime();  // since the machine started, sleep included

// Seconds that local time is east of UTC at the time `at`.
int utcOffset(std::chrono::seconds at);

// For tests: moves both clocks on by these amounts. It wakes nobody, but no wait of this
// program sleeps longer than 250 ms of real time before it looks at the clocks again.
void shiftClocks(std::chrono::microseconds wall, std::chrono::microseconds monotonic);

// Set by another thread to end a call that blocks.
using AbortFlag = std::atomic<bool>;

// How long a call may block. It ends with 1460 when the limit is reached, with 1223 within
// 250 ms after the flag has been set.
struct Wait {
    std::chrono::milliseconds limit;  // negative: none
    const AbortFlag* abort = nullptr;
};

// The inside of a call that takes a Wait:
//
//     const Waiting waiting(wait);
//     while (!isReady(waiting.slice()))
//         if (const ErrorCode over = waiting.over())
//             return over;
class Waiting {
public:
    explicit Waiting(const Wait& wait);

    ErrorCode over() const;                   // 1460, 1223, or 0 to go on
    std::chrono::milliseconds slice() const;  // what to sleep at most before asking again
    std::chrono::milliseconds left() const;   // of the limit, for a call that takes a Wait itself

private:
    Wait m_wait;
    std::chrono::microseconds m_start;
};

}  // namespace host
