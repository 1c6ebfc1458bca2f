#include "host/clock.h"

namespace host {

void shiftClocks(std::chrono::microseconds wall, std::chrono::microseconds monotonic) {
    detail::wallShift += wall.count();
    detail::monotonicShift += monotonic.count();
}

bool detail::clocksCanShift() {
    return true;
}

}  // namespace host
