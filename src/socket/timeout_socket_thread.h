#pragma once

#include <mutex>
#include <optional>

#include "runtime/thread.h"
#include "socket/socket.h"

// Shuts a socket down when its time is over, so that a thread that reads from it without limit
// comes back. Disarm it, or destroy it, before the socket closes.
class CTimeoutSocketThread {
public:
    void setTimeout(SOCKET handle, unsigned seconds);  // from now; 0 disarms

private:
    void trip();

    std::mutex m_mutex;
    SOCKET m_handle = invalidSocket;
    std::optional<host::Waiting> m_deadline;  // none: disarmed
    CThread m_thread;
};
