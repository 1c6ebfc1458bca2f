#pragma once

#include <memory>

#include "security/credential.h"
#include "socket/host_port_pair.h"
#include "socket/tcp_socket.h"

// Opens a TCP connection to a destination in one particular way: directly, or through the kind of
// proxy that the derived class knows to talk to.
//
// It serves one job on one thread. connect() blocks for about the time-out at most, and returns
// within a quarter second after the flag was set. After a failure ask lastError() and
// authRequired().
class AProxy {
public:
    virtual ~AProxy() = default;

    // Null when it failed. The socket's target is the destination.
    virtual std::unique_ptr<CTCPSocket> connect(const net::HostPortPair& destination,
                                                const net::HostPortPair& proxy, int timeoutMs,
                                                const AbortFlag& abort) = 0;

    int lastError() const { return m_lastError; }         // of the socket; 0: it was something else
    bool authRequired() const { return m_authRequired; }  // the proxy wants to know who we are

    const std::shared_ptr<ICredential>& credential() const { return m_credential; }
    void setCredential(std::shared_ptr<ICredential> credential) {
        m_credential = std::move(credential);
    }

protected:
    int m_lastError = 0;
    bool m_authRequired = false;

private:
    std::shared_ptr<ICredential> m_credential;
};

class CProxyDirect : public AProxy {
public:
    std::unique_ptr<CTCPSocket> connect(const net::HostPortPair& destination,
                                        const net::HostPortPair& proxy, int timeoutMs,
                                        const AbortFlag& abort) override;
};

// SOCKS 4. Names without an IPv4 address here are left to the proxy (SOCKS 4a).
class CProxySOCKS : public AProxy {
public:
    std::unique_ptr<CTCPSocket> connect(const net::HostPortPair& destination,
                                        const net::HostPortPair& proxy, int timeoutMs,
                                        const AbortFlag& abort) override;
};
