#include "socket/unverified_download.h"

#include "socket/http_request.h"
#include "socket/socket_watch.h"
#include "text/uri.h"

using namespace std::chrono_literals;

namespace net {

namespace {

std::string ask(const HostPortPair& server, CHTTPRequest request) {
    constexpr size_t largest = 16 << 20;
    CTCPSocket socket;
    if (!socket.connect(server.host(), server.port()))
        throw std::runtime_error(ASocket::errorText(socket.connectError()));
    const CHTTPResponse response = request.exchange(socket, {}, largest);
    if (response.getStatusCode() != 200)
        throw std::runtime_error("status " + std::to_string(response.getStatusCode()));
    return response.getBody();
}

std::string askProxy(const HostPortPair& proxy, const std::string& host,
                     const std::string& address) {
    try {
        return ask(proxy, {host, CHTTPRequest::Get10, address});
    } catch (const std::exception& error) {
        LOG(SOCK, DBG1) << proxy.ToString() << " doesn't get " << address << " -- " << error.what();
        return {};
    }
}

}  // namespace

std::string downloadUnverified(const std::string& address,
                               const std::optional<HostPortPair>& proxy) {
    const SocketWatch watch({5s});
    try {
        const uri parts(address);
        const std::string host = parts.host.value_or("");
        const auto server = parseHostPortPair(host + ":" + parts.port.value_or("80"));
        if (parts.scheme != "http" || !server)
            throw std::runtime_error("no address of a plain HTTP server");
        if (proxy) {
            const SocketWatch half(watch.share(2));
            if (std::string content = askProxy(*proxy, host, address); !content.empty())
                return content;
        }
        const std::string path = parts.path.empty() ? "/" : parts.path;
        return ask(*server, {host, CHTTPRequest::Get10,
                             path + (parts.query ? "?" + *parts.query : std::string())});
    } catch (const std::exception& error) {
        LOG(SOCK, NOTICE) << "can't get " << address << " -- " << error.what();
        return {};
    }
}

}  // namespace net
