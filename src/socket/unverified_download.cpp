#include "socket/unverified_download.h"

#include "host/aside.h"
#include "runtime/thread.h"
#include "socket/host_port_pair.h"
#include "socket/http_request.h"
#include "socket/socket_watch.h"
#include "text/uri.h"

namespace net {

namespace {

std::string askServer(const std::string& address) {
    const uri parts(address);
    const std::string host = parts.host.value_or("");
    const auto server = parseHostPortPair(host + ":" + parts.port.value_or("80"));
    if (!server)
        throw std::runtime_error("no host with a port");
    CTCPSocket socket;
    if (!socket.connect(server->host(), server->port()))
        throw std::runtime_error(ASocket::errorText(socket.connectError()));
    const std::string path = parts.path.empty() ? "/" : parts.path;
    CHTTPRequest request(host, CHTTPRequest::Get10,
                         path + (parts.query ? "?" + *parts.query : std::string()));
    const CHTTPResponse response = request.exchange(socket, {}, largestDownload);
    if (response.getStatusCode() != 200)
        throw std::runtime_error("status " + std::to_string(response.getStatusCode()));
    return response.getBody();
}

std::string download(const std::string& address, const AskProxy& proxy, const host::Wait& wait) {
    AThread::setCurrentName("download");
    const SocketWatch watch(wait);
    const auto attempt = [&](const auto& ask, const char* way) -> std::string {
        try {
            if (uri(address).scheme != "http")
                throw std::runtime_error("no address of a plain HTTP server");
            return ask(address);
        } catch (const std::exception& error) {
            LOG(SOCK, NOTICE) << "can't get " << address << way << " -- " << error.what();
            return {};
        }
    };
    if (proxy) {
        const SocketWatch half(watch.share(2));
        if (std::string content = attempt(proxy, " through the proxy"); !content.empty())
            return content;
    }
    return attempt(askServer, "");
}

}  // namespace

std::vector<std::string> downloadUnverified(const std::vector<std::string>& addresses,
                                            const AskProxy& proxy, const host::Wait& wait) {
    std::vector<std::future<std::string>> downloads;
    for (const std::string& address : addresses)
        downloads.push_back(host::callAside(
            [address, proxy, limit = wait.limit] { return download(address, proxy, {limit}); }));
    std::vector<std::string> contents;
    // With a flag it looks often enough, also at those of the SocketWatch.
    const host::Waiting waiting({wait.limit, &AThread::current().stopFlag()});
    for (auto& download : downloads) {
        host::waitUntil(waiting, [&](auto slice) {
            return SocketWatch::over() || download.wait_for(slice) == std::future_status::ready;
        });
        contents.push_back(host::isAnswered(download) ? download.get() : std::string());
    }
    return contents;
}

}  // namespace net
