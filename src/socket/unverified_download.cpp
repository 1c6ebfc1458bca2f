#include "socket/unverified_download.h"

#include <condition_variable>
#include <mutex>

#include "runtime/thread_pool.h"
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
    struct Downloads {
        std::mutex mutex;
        std::condition_variable ended;
        std::vector<std::string> contents;
        size_t left;
    };
    const auto all = std::make_shared<Downloads>();
    all->contents.resize(all->left = addresses.size());
    CThreadPool pool(addresses.size(), "download");
    for (size_t i = 0; i < addresses.size(); ++i) {
        pool.enqueue([all, i, address = addresses[i], proxy, limit = wait.limit] {
            std::string content = download(address, proxy, {limit});
            const std::lock_guard lock(all->mutex);
            all->contents[i] = std::move(content);
            --all->left;
            all->ended.notify_one();
        });
    }
    pool.start();
    std::unique_lock lock(all->mutex);
    host::waitFor(all->ended, lock, wait, [&] { return all->left == 0 || SocketWatch::over(); });
    pool.abandon();  // only looking up a name takes longer
    return all->contents;
}

}  // namespace net
