#pragma once

#include "runtime/thread.h"
#include "socket/socket.h"

// Bounds what blocks on a connection: breaks it when time is over or the flag is set, so that the
// call comes back with an error.
//
//     const SocketWatch watch(*socket, timeoutMs, abort);
//     if (socket->read(CTCPSocket::WaitAll, reply, sizeof reply, error) != sizeof reply)
//         ...
//
// It watches the connection, not the object: another one may take it over meanwhile, or close it.
class SocketWatch {
public:
    SocketWatch(const ASocket& socket, int timeoutMs, const AbortFlag& abort);

private:
    CThread m_thread;
};
