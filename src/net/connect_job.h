#pragma once

#include <memory>

#include "host/wait.h"
#include "socket/tcp_socket.h"

namespace net {

// How an attempt ended. Any other number is that of the socket error that ended it.
enum ConnectResult : int {
    Connected = 0,
    Failed = 100,
    Cancelled = 101,
    AuthRequired = 102,  // by the proxy
    NoConnector = 103,   // for proxies of this kind
    TLSFailed = 201,
    NotVerified = 202,  // whose certificate it is
    WrongDate = 203,    // it is the destination's, but not valid today
    HandshakeFailed = 301,
    PingFailed = 302,
    SlowDown = 303,  // the appliance has too much to do
};

// One attempt to open a connection. It runs once, on the thread that calls Connect(); to make many
// attempts give them to a ThreadedConnector.
class ConnectJob {
public:
    virtual ~ConnectJob() = default;

    // Returns a ConnectResult or the number of a socket error. Each step that can block has the
    // whole limit for itself. The wait has a flag: once it is set the job ends within a quarter
    // second.
    virtual int Connect(const host::Wait& wait) = 0;

    std::unique_ptr<CTCPSocket> takeSocket() { return std::move(m_socket); }

protected:
    std::unique_ptr<CTCPSocket> m_socket;
};

}  // namespace net
