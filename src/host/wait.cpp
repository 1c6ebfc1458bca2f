#include "host/wait.h"

#include <algorithm>

#include "host/clock.h"

namespace host {

using std::chrono::milliseconds;

Waiting::Waiting(const Wait& wait) : m_wait(wait), m_start(monotonicTime()) {}

ErrorCode Waiting::over() const {
    if (m_wait.abort && *m_wait.abort)
        return Error::Cancelled;
    return rest().limit == milliseconds(0) ? Error::TimedOut : Error::None;
}

// Nobody is woken when a flag is set or a test shifts the clocks. Who waits for neither may sleep
// on.
milliseconds Waiting::slice() const {
    constexpr milliseconds noticing(250), longest(std::chrono::hours(1));
    const milliseconds left = rest().limit;
    if (left < milliseconds(0))
        return m_wait.abort ? noticing : longest;
    return std::min(left, noticing);
}

Wait Waiting::rest() const {
    if (m_wait.limit < milliseconds(0))
        return m_wait;
    const auto passed = std::chrono::duration_cast<milliseconds>(monotonicTime() - m_start);
    return {std::max(m_wait.limit - passed, milliseconds(0)), m_wait.abort};
}

}  // namespace host
