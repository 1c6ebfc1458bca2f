#include "runtime/clocks.h"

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

int utcOffsetSeconds() {
    const int64_t offset = host::utcOffset(std::chrono::seconds(wallSeconds()));
    if (offset > aDay / 2)
        return offset - aDay;
    return offset < -aDay / 2 ? offset + aDay : offset;
}

}  // namespace clocks
