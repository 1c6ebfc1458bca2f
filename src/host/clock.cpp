#include "host/clock.h"

#include <atomic>
#include <ctime>

namespace host {

using std::chrono::microseconds;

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

}  // namespace host
