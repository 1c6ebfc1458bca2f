#include "agent/core/last_contact.h"

#include <algorithm>

#include "runtime/clocks.h"

namespace harlen {
namespace {

using clocks::aDay;

}  // namespace

void LastContact::renew() {
    m_time = clocks::monotonicSeconds();
    forgetTimeInVain();
}

void LastContact::missForAMinute() {
    if (!isTooOld())
        return forgetTimeInVain();
    m_settings.setSecondsInVain(std::clamp<int64_t>(m_settings.secondsInVain(), 0, aDay) + 60);
}

void LastContact::forgetTimeInVain() {
    if (m_settings.secondsInVain() != 0)
        m_settings.setSecondsInVain(0);
}

int64_t LastContact::time() const {
    if (!m_time)
        return m_settings.onlineHeartbeat();
    return clocks::wallSeconds() - (clocks::monotonicSeconds() - *m_time);
}

uint64_t LastContact::allowedDays() const {
    const uint64_t days = m_settings.maxOfflineDays();
    return days != 0 ? days : 180;
}

bool LastContact::isTooOld() const {
    const int64_t now = clocks::wallSeconds();
    const int64_t last = time();
    const uint64_t days = allowedDays();
    return last != 0 && days < uint64_t(now / aDay) && last < now - int64_t(days) * aDay;
}

bool LastContact::isLost() const {
    return isTooOld() && m_settings.secondsInVain() >= aDay;
}

bool LastContact::store() {
    const int64_t last = time();
    constexpr int tolerance = 10;  // the clocks aren't read at the same moment
    const int64_t stored = m_settings.onlineHeartbeat();
    // An upgrade sets it ahead, to be given time.
    const bool isRight = stored >= last - tolerance && stored <= clocks::wallSeconds() + aDay;
    // Also when it is right, as this brings along what the disk couldn't take before.
    return m_settings.setOnlineHeartbeat(isRight ? stored : last);
}

}  // namespace harlen
