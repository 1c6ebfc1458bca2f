#include "dato/io/sender.h"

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

}  // namespace dato::io
