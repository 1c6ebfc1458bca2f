#include "dato/io/sender.h"

#include <algorithm>

#include "runtime/clocks.h"
#include "runtime/thread.h"

namespace dato::io {

bool Sender::waitForRoom(size_t bytes) {
    constexpr size_t most = 1 << 20;
    std::unique_lock lock(m_mutex);
    const auto hasRoom = [&] { return m_unhandled == 0 || m_unhandled + bytes <= most; };
    if (AThread::waitFor(m_handled, lock, {{}}, hasRoom))
        return false;
    m_unhandled += bytes;
    return true;
}

void Sender::giveBack(size_t bytes) {
    const std::lock_guard lock(m_mutex);
    m_unhandled -= bytes;
    m_handled.notify_one();
}

bool Sender::mayAct() {
    constexpr int64_t secondsPerAct = 10, actsAtOnce = 10;
    const std::lock_guard lock(m_mutex);
    const int64_t now = clocks::monotonicSeconds();
    const int64_t until = std::max(m_actedUntil, now - actsAtOnce * secondsPerAct) + secondsPerAct;
    if (until > now)
        return false;
    m_actedUntil = until;
    return true;
}

}  // namespace dato::io
