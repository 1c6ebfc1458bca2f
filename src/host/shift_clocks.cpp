#include "host/clock.h"

namespace host {

using std::chrono::microseconds;

namespace {

void add(std::atomic<microseconds>& shift, microseconds amount) {
    microseconds old = shift;
    while (!shift.compare_exchange_weak(old, old + amount)) {
    }
}

}  // namespace

void shiftClocks(microseconds wall, microseconds monotonic) {
    add(detail::clockShift.wall, wall);
    add(detail::clockShift.monotonic, monotonic);
}

bool detail::clocksCanShift() {
    return true;
}

}  // namespace host
