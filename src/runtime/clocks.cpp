#include "runtime/clocks.h"

#include <algorithm>
#include <array>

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

bool isRecent(int64_t time, int64_t seconds) {
    const int64_t now = wallSeconds();
    return time != 0 && time <= now && time > now - seconds;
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

// The least but for two of a year's months: no summer time lasts ten, and Morocco's clocks, which
// are put back for Ramadan, are so in two at most. The system's own idea has Ireland on summer time
// all winter.
int utcOffsetSeconds() {
    std::array<int, 12> offsets;
    for (int64_t time = wallSeconds(); int& offset : offsets) {
        offset = host::utcOffset(std::chrono::seconds(time));
        time += 30 * aDay;
    }
    std::ranges::sort(offsets);
    const int64_t offset = offsets[2];
    if (offset > aDay / 2)
        return offset - aDay;
    return offset < -aDay / 2 ? offset + aDay : offset;
}

}  // namespace clocks
