#include "net/appliance_connect_job.h"

#include <cstdlib>
#include <optional>

#include "config/site_settings.h"
#include "net/connector.h"
#include "socket/http_request.h"
#include "socket/socket_watch.h"
#include "socket/tls_socket.h"

namespace {

// Null for proxies that we can't talk to.
auto connectorFor(net::ProxyServer::Scheme scheme) -> decltype(&net::connectDirectly) {
    switch (scheme) {
        case net::ProxyServer::Direct:
            return net::connectDirectly;
        case net::ProxyServer::Http:
            return net::connectThroughHttp;
        case net::ProxyServer::Socks4:
            return net::connectThroughSocks;
        case net::ProxyServer::Socks5:
            LOG(SOCK_PROXY, ERROR) << "SOCKSv5 is not supported";
            return nullptr;
        default:
            LOG(SOCK_PROXY, ERROR) << "Invalid/unupported proxy scheme: " << int(scheme);
            return nullptr;
    }
}

// The answer with its headers. None when it doesn't come in time.
std::optional<CHTTPResponse> ask(CTCPSocket& socket, CHTTPRequest& request,
                                 const host::AbortFlag& abort) {
    request.setHeader("X-Ns-Company", getSiteSetting("COMPANY"));
    try {
        return request.beginResponse(socket, {std::chrono::seconds(30), &abort});
    } catch (const HTTPTimeout&) {
        return {};
    }
}

bool isTooBusy(unsigned status) {
    const bool is = status == 429 || status >= 500;
    if (is)
        LOG(SOCK_PROXY, ERROR) << "Handshake error: Received HTTP status [" << status
                               << "]. Slowing reconnects";
    return is;
}

}  // namespace

int ApplianceConnectJob::Connect(const host::Wait& wait) {
    TRACE(SOCK_PROXY, DBG2, "ApplianceConnectJob::Connect");
    int result = openTunnel(wait);
    if (result == net::Connected && m_request.useTLS)
        result = startTLS(wait);
    if (result != net::Connected || m_request.purpose == Plain)
        return result;
    try {
        result = m_request.purpose == Upgrade ? upgrade(*wait.abort) : ping(*wait.abort);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Error while selecting application: " << error.what();
        result = m_request.purpose == Upgrade ? net::HandshakeFailed : net::PingFailed;
    }
    if (result != net::Connected || m_request.purpose == Ping)
        m_socket.reset();
    return result;
}

int ApplianceConnectJob::openTunnel(const host::Wait& wait) {
    TRACE(SOCK_PROXY, DBG2, "net::ProxyConnectJob::Connect");
    const auto connect = connectorFor(m_route.proxy.scheme);
    if (!connect)
        return net::NoConnector;
    LOG(SOCK_PROXY, DBG1) << "Connecting to " << m_route.destination.ToString() << " via "
                          << m_route.proxy.ToURI();
    net::Tunnel tunnel;
    try {
        tunnel = connect(m_route, wait);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Exception while connecting: " << error.what();
    }
    const bool isCancelled = wait.abort && *wait.abort;
    if (tunnel.socket && !isCancelled) {
        m_socket = std::move(tunnel.socket);
        return net::Connected;
    }
    if (tunnel.authRequired)
        return net::AuthRequired;
    if (isCancelled)
        return net::Cancelled;
    return tunnel.error ? tunnel.error : int(net::Failed);
}

int ApplianceConnectJob::startTLS(const host::Wait& wait) {
    const SocketWatch watch(wait);
    const std::unique_ptr<CTCPSocket> plain = std::move(m_socket);
    auto secure = std::make_unique<CTCPSSLClientSocket>();
    try {
        secure->adoptConnection(*plain);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Error while performing SSL handshake: " << error.what();
        return net::TLSFailed;
    }
    if (!secure->isVerified())
        return secure->isOnlyDateWrong() ? net::WrongDate : net::NotVerified;
    m_socket = std::move(secure);
    return net::Connected;
}

int ApplianceConnectJob::upgrade(const host::AbortFlag& abort) {
    CHTTPRequest request(m_route.destination.host(), CHTTPRequest::Get11, "/ns");
    request.setHeader("Connection", "upgrade");
    request.setHeader("Upgrade", m_request.protocol);
    const auto response = ask(*m_socket, request, abort);
    if (!response) {
        LOG(SOCK_PROXY, ERROR) << "Handshake error: HTTP timeout";
        return net::HandshakeFailed;
    }
    const unsigned status = response->getStatusCode();
    if (status == 101)
        return net::Connected;
    if (isTooBusy(status))
        return net::SlowDown;
    LOG(SOCK_PROXY, ERROR) << "Handshake error: Received HTTP status [" << status << "]";
    return net::HandshakeFailed;
}

int ApplianceConnectJob::ping(const host::AbortFlag& abort) {
    LOG(SOCK_PROXY, DBG1) << "pingpong test";
    const std::string id = std::to_string(std::rand() % 1000000);
    CHTTPRequest request(m_route.destination.host(), CHTTPRequest::Head11, "/np");
    request.setHeader("Connection", "close");
    request.setHeader("X-Request-Id", id);
    const auto response = ask(*m_socket, request, abort);
    if (!response) {
        LOG(SOCK_PROXY, ERROR) << "pingpong error: HTTP timeout";
        return net::PingFailed;
    }
    const unsigned status = response->getStatusCode();
    if (isTooBusy(status))
        return net::SlowDown;
    const std::string echo = response->getHeader("X-Request-Id");
    if (status < 300 && echo == id)
        return net::Connected;
    if (status < 300)
        LOG(SOCK_PROXY, ERROR) << "pingpong error: Received invalid HTTP response [" << echo
                               << " != " << id << "]";
    else
        LOG(SOCK_PROXY, ERROR) << "pingpong error: Received HTTP status [" << status << "]";
    return net::PingFailed;
}
