/*
 * Opens one connection through the connector for the route's proxy and, if wanted, puts TLS on it.
 * Connect() keeps the connector's socket in m_socket, and startTLS() replaces it by the encrypted
 * one once the certificate is verified. A failure leaves m_socket empty and comes back as a
 * number.
 */
#include "net/connect_job.h"

#include "net/http_connector.h"
#include "socket/socket_watch.h"
#include "socket/tls_socket.h"

namespace net {
namespace {

std::unique_ptr<AProxy> createProxy(ProxyServer::Scheme scheme) {
    switch (scheme) {
        case ProxyServer::Direct:
            return std::make_unique<CProxyDirect>();
        case ProxyServer::Http:
            return std::make_unique<CProxyHTTPCONNECT>();
        case ProxyServer::Socks4:
            return std::make_unique<CProxySOCKS>();
        case ProxyServer::Socks5:
            LOG(SOCK_PROXY, ERROR) << "SOCKSv5 is not supported";
            return nullptr;
        default:
            LOG(SOCK_PROXY, ERROR) << "Invalid/unupported proxy scheme: " << int(scheme);
            return nullptr;
    }
}

}  // namespace

// createProxy() reads the scheme from m_route, as the parameter has been moved from, so m_route
// must be declared before m_connector.
ProxyConnectJob::ProxyConnectJob(ProxyCandidate route, bool useTLS)
    : m_route(std::move(route)), m_useTLS(useTLS), m_connector(createProxy(m_route.proxy.scheme)) {
    if (m_connector)
        m_connector->setCredential(m_route.credential);
}

int ProxyConnectJob::Connect(int timeoutMs, const AbortFlag& abort) {
    TRACE(SOCK_PROXY, DBG2, "net::ProxyConnectJob::Connect");
    if (!m_connector)
        return NoConnector;
    LOG(SOCK_PROXY, DBG1) << "Connecting to " << m_route.destination.ToString() << " via "
                          << m_route.proxy.ToURI();
    try {
        m_socket =
            m_connector->connect(m_route.destination, m_route.proxy.hostPort, timeoutMs, abort);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Exception while connecting: " << error.what();
    }
    // A connection that came in spite of the cancelling is dropped, but a wanted password is still
    // reported rather than Cancelled.
    if (abort)
        m_socket.reset();
    if (m_socket)
        return m_useTLS ? startTLS(timeoutMs, abort) : Connected;
    if (m_connector->authRequired())
        return AuthRequired;
    if (abort)
        return Cancelled;
    // The socket error's number if there is one, otherwise Failed, since 0 would mean Connected.
    return m_connector->lastError() ? m_connector->lastError() : Failed;
}

int ProxyConnectJob::startTLS(int timeoutMs, const AbortFlag& abort) {
    const SocketWatch watch({std::chrono::milliseconds(timeoutMs), &abort});
    // m_socket stays empty until the check below has passed, so no early return leaves a
    // connection without TLS.
    const std::unique_ptr<CTCPSocket> plain = std::move(m_socket);
    auto secure = std::make_unique<CTCPSSLClientSocket>();
    try {
        secure->adoptConnection(*plain);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Error while performing SSL handshake: " << error.what();
        return TLSFailed;
    }
    if (!secure->isVerified())
        return NotVerified;
    m_socket = std::move(secure);
    return Connected;
}

}  // namespace net
