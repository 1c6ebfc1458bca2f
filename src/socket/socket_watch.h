#pragma once

#include "host/socket_wait.h"

// Bounds what the calling thread does with sockets. As long as it exists, a call that waits for the
// network fails when time is over, the flag is set or the thread is asked to stop. Its connection
// is broken then, as nobody could tell how far the exchange has come.
//
//     const SocketWatch watch({std::chrono::seconds(10), &abort});
//     secure.adoptConnection(plain);
//     if (secure.read(CTCPSocket::WaitAll, reply, sizeof reply, error) != sizeof reply)
//         ...
//
// It costs no thread. One inside another can only end earlier than that.
class SocketWatch {
public:
    explicit SocketWatch(const host::Wait& wait);
    ~SocketWatch();
    SocketWatch(const SocketWatch&) = delete;
    SocketWatch& operator=(const SocketWatch&) = delete;

    void restart(const host::Wait& wait);

    // For the next of so many attempts that are left: an equal part of the time.
    host::Wait share(int attempts) const;

    // For the sockets: TimedOut or Cancelled when the calling thread has to give up. The second
    // waits until one of the sockets is ready or that happens.
    static host::ErrorCode over();
    static host::ErrorCode waitFor(std::span<host::Watched> sockets);

private:
    static host::Waiting begin(host::Wait wait, const SocketWatch* outer);

    SocketWatch* const m_outer;
    const host::AbortFlag* m_abort;
    host::Waiting m_waiting;  // ends with the thread, too
};
