#include "host/clock.h"

#include <algorithm>
#include <ctime>

namespace host {

using std::chrono::microseconds;
using std::chrono::milliseconds;

namespace {

std::atomic<microseconds> wallShift{microseconds(0)};
std::atomic<microseconds> monotonicShift{microseconds(0)};

microseconds read(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return std::chrono::seconds(now.tv_sec) + microseconds(now.tv_nsec / 1000);
}

void add(std::atomic<microseconds>& shift, microseconds amount) {
    microseconds old = shift;
    while (!shift.compare_exchange_weak(old, old + amount)) {
    }
}

}  // namespace

microseconds wallTime() {
    return read(CLOCK_REALTIME) + wallShift.load();
}

microseconds monotonicTime() {
    return read(CLOCK_BOOTTIME) + monotonicShift.load();
}

int utcOffset(std::chrono::seconds at) {
    // localtime_r alone would keep the time zone that the process started with.
    tzset();
    const time_t time = at.count();
    tm local{};
    return localtime_r(&time, &local) ? static_cast<int>(local.tm_gmtoff) : 0;
}

void shiftClocks(microseconds wall, microseconds monotonic) {
    add(wallShift, wall);
    add(monotonicShift, monotonic);
}

Waiting::Waiting(const Wait& wait) : m_wait(wait), m_start(monotonicTime()) {}

ErrorCode Waiting::over() const {
    if (m_wait.abort && *m_wait.abort)
        return 1223;
    return left() == milliseconds(0) ? 1460 : 0;
}

milliseconds Waiting::slice() const {
    constexpr milliseconds longest(250);
    return m_wait.limit < milliseconds(0) ? longest : std::min(left(), longest);
}

milliseconds Waiting::left() const {
    if (m_wait.limit < milliseconds(0))
        return m_wait.limit;
    const auto passed = std::chrono::duration_cast<milliseconds>(monotonicTime() - m_start);
    return std::max(m_wait.limit - passed, milliseconds(0));
}

}  // namespace host
