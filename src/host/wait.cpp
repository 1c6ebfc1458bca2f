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

// Nobody is woken when a flag is set or a test shifts the clocks. Whoever waits for neither sleeps
// on, but for a look at the clock after the machine has slept, too.
milliseconds Waiting::slice() const {
    const milliseconds left = rest().limit;
    const bool hasLimit = left >= milliseconds(0);
    const milliseconds most = m_wait.abort || (hasLimit && detail::clocksCanShift())
                                  ? milliseconds(250)
                                  : std::chrono::minutes(1);
    return hasLimit ? std::min(left, most) : most;
}

Wait Waiting::rest() const {
    if (m_wait.limit < milliseconds(0))
        return m_wait;
    const auto passed = std::chrono::duration_cast<milliseconds>(monotonicTime() - m_start);
    return {std::max(m_wait.limit - passed, milliseconds(0)), m_wait.abort};
}

}  // namespace host
