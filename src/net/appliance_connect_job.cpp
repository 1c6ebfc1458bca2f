/*
 * Takes a connection from nothing to a ready one: Connect() runs openTunnel(), then startTLS() if
 * wanted, then upgrade() or ping(), which both send their request through ask(). The socket
 * travels in m_socket: openTunnel() fills it, startTLS() takes it out and puts the encrypted one
 * back when the certificate is accepted, and ask() talks over it. A failing step ends the run with
 * its result, and explain() puts the reason into m_trouble.
 */
#include "net/appliance_connect_job.h"

#include <cstdlib>

#include "config/site_settings.h"
#include "host/socket_error.h"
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

// The text is made to follow a name and a colon. A number that isn't listed is shown in it.
std::string reasonOf(int socketError) {
    switch (socketError) {
        case host::SocketError::ConnectionRefused:
            return "nothing listens there";
        case host::SocketError::TimedOut:
            return "it doesn't answer";
        case host::SocketError::NetworkDown:
        case host::SocketError::NetworkUnreachable:
        case host::SocketError::HostDown:
        case host::SocketError::HostUnreachable:
            return "there is no way to it from this network";
        case host::SocketError::HostUnknown:
        case host::SocketError::NoAddress:
            return "DNS doesn't know it";
        case host::SocketError::LookupUnavailable:
        case host::SocketError::LookupFailed:
            return "DNS doesn't answer";
        default:
            return "the connection breaks (" + std::to_string(socketError) + ")";
    }
}

}  // namespace

int ApplianceConnectJob::Connect(const host::Wait& wait) {
    TRACE(SOCK_PROXY, DBG2, "ApplianceConnectJob::Connect");
    int result = openTunnel(wait);
    if (result == net::Connected && m_request.useTLS)
        result = startTLS(wait);
    if (result != net::Connected || m_request.purpose == Plain)
        return result;
    // Both need a flag: wait.abort must not be null here, though openTunnel() checks for that.
    result = m_request.purpose == Upgrade ? upgrade(*wait.abort) : ping(*wait.abort);
    // A refused connection must not reach takeSocket(), and neither may one that was just a test.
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
    // If the connector throws, tunnel has no socket, and the code below treats that as a failure.
    try {
        tunnel = connect(m_route, wait);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Exception while connecting: " << error.what();
    }
    // Read once, as another thread may set the flag between the checks below.
    const bool isCancelled = wait.abort && *wait.abort;
    // A socket that came too late for a cancelled job goes away with the tunnel.
    if (tunnel.socket && !isCancelled) {
        m_socket = std::move(tunnel.socket);
        m_askProxy = std::move(tunnel.askProxy);
        return net::Connected;
    }
    // A wanted password is reported and explained even if the job was cancelled.
    if (isCancelled && !tunnel.authRequired)
        return net::Cancelled;
    explain(tunnel);
    if (tunnel.authRequired)
        return net::AuthRequired;
    return tunnel.error ? tunnel.error : int(net::Failed);
}

int ApplianceConnectJob::startTLS(const host::Wait& wait) {
    // Applies the limit and the flag to the handshake, which takes neither as a parameter.
    const SocketWatch watch(wait);
    // Taken out of m_socket first, so that after an early return takeSocket() gives null.
    const std::unique_ptr<CTCPSocket> plain = std::move(m_socket);
    auto secure = std::make_unique<CTCPSSLClientSocket>(std::move(m_askProxy));
    try {
        secure->adoptConnection(*plain);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Error while performing SSL handshake: " << error.what();
        explain(Trouble::ToServer, secure->connectError() == host::SocketError::TimedOut
                                       ? "it takes the connection, but doesn't answer"
                                       : "it doesn't speak TLS with us");
        return net::TLSFailed;
    }
    // Checked before the socket is stored, so no request goes to a peer whose certificate is
    // refused.
    if (!secure->isVerified()) {
        explain(Trouble::ToCertificate, secure->refusal());
        return secure->isOnlyDateWrong() ? net::WrongDate : net::NotVerified;
    }
    // Set after the checks, so explain() adds it to what goes wrong with the answer, but not to
    // TLS trouble.
    m_issuer = secure->issuer();
    m_socket = std::move(secure);
    return net::Connected;
}

int ApplianceConnectJob::upgrade(const host::AbortFlag& abort) {
    CHTTPRequest request(m_route.destination.host(), CHTTPRequest::Get11, "/ns");
    request.setHeader("Connection", "upgrade");
    request.setHeader("Upgrade", m_request.protocol);
    // An empty string means that the answer is good; for an upgrade even 200 is an error.
    return ask(request, abort, [](const CHTTPResponse& answer) {
        const unsigned status = answer.getStatusCode();
        return status == 101
                   ? ""
                   : "Handshake error: Received HTTP status [" + std::to_string(status) + "]";
    });
}

int ApplianceConnectJob::ping(const host::AbortFlag& abort) {
    LOG(SOCK_PROXY, DBG1) << "pingpong test";
    // The peer has to send this number back, so a ready-made answer from something in between
    // hardly passes.
    const std::string id = std::to_string(std::rand() % 1000000);
    CHTTPRequest request(m_route.destination.host(), CHTTPRequest::Head11, "/np");
    request.setHeader("Connection", "close");
    request.setHeader("X-Request-Id", id);
    return ask(request, abort, [&](const CHTTPResponse& answer) {
        const unsigned status = answer.getStatusCode();
        if (status >= 300)
            return "pingpong error: Received HTTP status [" + std::to_string(status) + "]";
        const std::string echo = answer.getHeader("X-Request-Id");
        return echo == id
                   ? ""
                   : "pingpong error: Received invalid HTTP response [" + echo + " != " + id + "]";
    });
}

int ApplianceConnectJob::ask(CHTTPRequest& request, const host::AbortFlag& abort,
                             const std::function<std::string(const CHTTPResponse&)>& flawOf) {
    const bool isPing = m_request.purpose == Ping;
    try {
        request.setHeader("X-Ns-Company", getSiteSetting("COMPANY"));
        // 30 seconds for the answer, whatever limit the caller gave; the flag still counts.
        const CHTTPResponse answer =
            request.beginResponse(*m_socket, {std::chrono::seconds(30), &abort});
        const std::string flaw = flawOf(answer);
        if (flaw.empty())
            return net::Connected;
        const unsigned status = answer.getStatusCode();
        const std::string answers = "it answers " + std::to_string(status);
        // Looked at after flawOf(), so an answer that passed isn't affected. 503 gives SlowDown
        // for an upgrade and a ping alike, while 404 goes on to the failure that belongs to the
        // purpose.
        if (status == 429 || status >= 500) {
            LOG(SOCK_PROXY, ERROR)
                << "Handshake error: Received HTTP status [" << status << "]. Slowing reconnects";
            explain(Trouble::ToAnswer, answers + ", as it has too much to do");
            return net::SlowDown;
        }
        LOG(SOCK_PROXY, ERROR) << flaw;
        // A ping can get here with a good status: 204 without the right id is explained as "it
        // answers 204, so it isn't the appliance" and so on.
        explain(Trouble::ToAnswer,
                answers + ", so it isn't the appliance or doesn't know the company");
    } catch (const HTTPTimeout&) {
        LOG(SOCK_PROXY, ERROR) << (isPing ? "pingpong error: HTTP timeout"
                                          : "Handshake error: HTTP timeout");
        explain(Trouble::ToServer, "it takes the connection, but doesn't answer");
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Error while selecting application: " << error.what();
        explain(Trouble::ToServer, "it doesn't answer as the appliance does");
    }
    return isPing ? net::PingFailed : net::HandshakeFailed;
}

void ApplianceConnectJob::explain(const net::Tunnel& tunnel) {
    const net::ProxyServer& proxy = m_route.proxy;
    if (proxy.scheme == net::ProxyServer::Direct)
        return explain(Trouble::FromHere, reasonOf(tunnel.error));
    const std::string name = "the proxy " + proxy.ToURI();
    if (tunnel.authRequired) {
        // There was a credential and the proxy still asks, so it didn't accept that one. Without a
        // credential a trusted proxy gets ToPassword, which ranks above ToServer and
        // ToCertificate; another one stays at ToProxy.
        if (m_route.known && m_route.known->credential(proxy))
            m_trouble = {Trouble::ToProxy, name + " doesn't let us log on"};
        else
            m_trouble = {m_route.isTrusted() ? Trouble::ToPassword : Trouble::ToProxy,
                         net::passwordWanted(proxy)};
    } else if (tunnel.refusal != 0) {
        m_trouble = {Trouble::ToProxy, name + " answers " + std::to_string(tunnel.refusal) +
                                           " to the wish for " + m_route.destination.ToString()};
    } else if (tunnel.error != 0) {
        // A socket error on the way through a proxy ranks lowest, even below a direct attempt that
        // failed.
        m_trouble = {Trouble::Nowhere, name + ": " + reasonOf(tunnel.error)};
    } else {
        m_trouble = {Trouble::ToProxy, name + " doesn't let us through"};
    }
}

void ApplianceConnectJob::explain(Trouble::Progress progress, const std::string& reason) {
    const bool isDirect = m_route.proxy.scheme == net::ProxyServer::Direct;
    // A 404 behind an inspecting gateway gives the destination, ": it answers 404, ...", then "
    // (issuer: O=Acme, CN=Inspection)" from m_issuer, and last the proxy if there is one.
    m_trouble = {progress, m_route.destination.ToString() + ": " + reason + m_issuer +
                               (isDirect ? "" : ", through the proxy " + m_route.proxy.ToURI())};
}
