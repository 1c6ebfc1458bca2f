#include "net/appliance_connect_job.h"

#include <cstdlib>
#include <optional>

#include "config/site_settings.h"
#include "socket/http_request.h"

namespace {

// The answer with its headers. None when it doesn't come in time.
std::optional<CHTTPResponse> ask(CTCPSocket& socket, CHTTPRequest& request,
                                 const AbortFlag& abort) {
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

int ApplianceConnectJob::Connect(int timeoutMs, const AbortFlag& abort) {
    TRACE(SOCK_PROXY, DBG2, "ApplianceConnectJob::Connect");
    int result = ProxyConnectJob::Connect(timeoutMs, abort);
    if (result != net::Connected || m_request.purpose == Plain)
        return result;
    try {
        result = m_request.purpose == Upgrade ? upgrade(abort) : ping(abort);
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Error while selecting application: " << error.what();
        result = m_request.purpose == Upgrade ? net::HandshakeFailed : net::PingFailed;
    }
    if (result != net::Connected || m_request.purpose == Ping)
        m_socket.reset();
    return result;
}

int ApplianceConnectJob::upgrade(const AbortFlag& abort) {
    CHTTPRequest request(route().destination.host(), CHTTPRequest::Get11, "/ns");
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

int ApplianceConnectJob::ping(const AbortFlag& abort) {
    LOG(SOCK_PROXY, DBG1) << "pingpong test";
    const std::string id = std::to_string(std::rand() % 1000000);
    CHTTPRequest request(route().destination.host(), CHTTPRequest::Head11, "/np");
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
