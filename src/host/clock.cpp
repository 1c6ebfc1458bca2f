#include "host/clock.h"

#include <ctime>

namespace host {

using std::chrono::microseconds;

namespace {

microseconds read(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return std::chrono::seconds(now.tv_sec) + microseconds(now.tv_nsec / 1000);
}

}  // namespace

namespace detail {
std::atomic<int64_t> wallShift, monotonicShift;
// Only a program that can shift its clocks has the other one, of shift_clocks.cpp.
[[gnu::weak]] bool clocksCanShift() {
    return false;
}
}  // namespace detail

microseconds wallTime() {
    return read(CLOCK_REALTIME) + microseconds(detail::wallShift);
}

microseconds monotonicTime() {
    return read(CLOCK_BOOTTIME) + microseconds(detail::monotonicShift);
}

int utcOffset(std::chrono::seconds at) {
    // localtime_r alone would keep the time zone that the process started with.
    tzset();
    const time_t time = at.count();
    tm local{};
    return localtime_r(&time, &local) ? static_cast<int>(local.tm_gmtoff) : 0;
}

}  // namespace host
