/*
 * Keeps one deadline for one socket handle and has a background thread look at it about once a
 * second. The thread starts with the first time above 0; arming again then only replaces handle
 * and deadline, under the lock that trip() takes too.
 */
#include "socket/timeout_socket_thread.h"

#include <sys/socket.h>

#include "log/log.h"

void CTimeoutSocketThread::setTimeout(SOCKET handle, unsigned seconds) {
    {
        const std::lock_guard lock(m_mutex);
        m_handle = handle;
        m_deadline.reset();
        if (seconds > 0)
            m_deadline.emplace(host::Wait{std::chrono::seconds(seconds)});
    }
    if (seconds > 0 && !m_thread.isRunning())
        m_thread.start("sock_timeout", [this] {
            while (interruptibleSleep(std::chrono::seconds(1)))
                trip();
        });
}

void CTimeoutSocketThread::trip() {
    // The owner can't close the handle meanwhile: it has to take the lock first.
    const std::lock_guard lock(m_mutex);
    if (!m_deadline || !m_deadline->over())
        return;
    LOG(NONE, WARNING) << "trip called - shutting down socket";
    ::shutdown(int(m_handle), SHUT_RDWR);
    // One deadline trips once; the thread goes on looking for the next.
    m_deadline.reset();
}
