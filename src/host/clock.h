#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

// The system's clocks, for `log` and `runtime`; everybody else asks runtime/clocks.h.
namespace host {

std::chrono::microseconds wallTime();       // since 1970, UTC
std::chrono::microseconds monotonicTime();  // since the machine started, sleep included

// Seconds that local time is east of UTC at the time `at`.
int utcOffset(std::chrono::seconds at);

// For tests: moves both clocks on by these amounts. It wakes nobody, but in a program that calls it
// somewhere, a host::Wait with a limit looks at them every 250 ms of real time.
void shiftClocks(std::chrono::microseconds wall, std::chrono::microseconds monotonic);

namespace detail {
extern std::atomic<int64_t> wallShift, monotonicShift;  // microseconds
bool clocksCanShift();
}  // namespace detail

}  // namespace host
