#pragma once

#include <memory>

#include "net/connector.h"
#include "net/proxy_candidate.h"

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
    HandshakeFailed = 301,
    PingFailed = 302,
    SlowDown = 303,  // the appliance has too much to do
};

// One attempt to open a connection over one route. It runs once, on the thread that calls
// Connect(); to try many routes give them to a ThreadedConnector.
class ConnectJob {
public:
    virtual ~ConnectJob() = default;

    // Returns a ConnectResult or the number of a socket error. The time-out holds for each step
    // that can block; once the flag is set it ends within a quarter second.
    virtual int Connect(int timeoutMs, const AbortFlag& abort) = 0;

    std::unique_ptr<CTCPSocket> takeSocket() { return std::move(m_socket); }

protected:
    std::unique_ptr<CTCPSocket> m_socket;
};

// Connects to a destination as the route says, and puts TLS on top if asked to. It doesn't talk to
// a peer that can't prove to be the destination.
class ProxyConnectJob : public ConnectJob {
public:
    explicit ProxyConnectJob(ProxyCandidate route, bool useTLS = true);

    int Connect(int timeoutMs, const AbortFlag& abort) override;

    const ProxyCandidate& route() const { return m_route; }

private:
    int startTLS(int timeoutMs, const AbortFlag& abort);

    const ProxyCandidate m_route;
    const bool m_useTLS;
    const std::unique_ptr<AProxy> m_connector;  // none for proxies that we can't talk to
};

}  // namespace net
