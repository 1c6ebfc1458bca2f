#include "runtime/clocks.h"

#include <algorithm>

#include "host/clock.h"

namespace clocks {

Seconds wallSeconds() {
    return wallMicroseconds() / 1'000'000;
}
int64_t wallMilliseconds() {
    return wallMicroseconds() / 1000;
}
int64_t wallMicroseconds() {
    return host::wallTime().count();
}

Seconds monotonicSeconds() {
    return monotonicMicroseconds() / 1'000'000;
}
int64_t monotonicMilliseconds() {
    return monotonicMicroseconds() / 1000;
}
int64_t monotonicMicroseconds() {
    return host::monotonicTime().count();
}

int utcOffsetSeconds() {
    constexpr int day = 86400;
    const int offset = host::utcOffset(std::chrono::seconds(wallSeconds()));
    if (offset > day / 2)
        return offset - day;
    return offset < -day / 2 ? offset + day : offset;
}

Deadline::Deadline(int64_t milliseconds) : m_end(never) {
    if (milliseconds < 0 || milliseconds >= never / 1000)
        return;
    const int64_t now = monotonicMicroseconds();
    if (milliseconds * 1000 < never - now)
        m_end = now + milliseconds * 1000;
}

std::chrono::microseconds Deadline::slice() const {
    constexpr std::chrono::microseconds longest = std::chrono::milliseconds(250);
    if (m_end == never)
        return longest;
    return std::clamp(std::chrono::microseconds(m_end - monotonicMicroseconds()),
                      std::chrono::microseconds(0), longest);
}

}  // namespace clocks
