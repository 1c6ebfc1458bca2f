#include "net/connector.h"

#include <netinet/in.h>

#include <boost/endian/conversion.hpp>
#include <optional>

#include "host/aside.h"
#include "socket/socket_watch.h"

namespace net {
namespace {

constexpr size_t longestSocksName = 490;

// The first address of the host, when it is an IPv4 one. Where DNS is silent that takes half of the
// time at most, as the proxy can look it up, too, and hangs up when it has to wait.
std::optional<in_addr> findIPv4(const std::string& host, const host::AbortFlag* abort) {
    constexpr std::chrono::seconds longestLookup(10);
    auto lookup =
        host::callAside([host] { return AddressList::lookup(host, AddressList::defaultFamily()); });
    const SocketWatch watch({2 * longestLookup});
    const auto found = host::answerOf(lookup, host::Wait{watch.share(2).limit, abort});
    if (!found || found->status != 0)
        return {};
    if (found->addresses.empty()) {
        LOG(SOCK_PROXY, DBG1) << "No addresses found; falling back to v4a.";
        return {};
    }
    const SocketAddress& first = found->addresses.front();
    if (first.family() != AF_INET) {
        LOG(SOCK_PROXY, DBG1) << "Non IPv4 address found first; falling back to v4a.";
        return {};
    }
    return reinterpret_cast<const sockaddr_in*>(first.get())->sin_addr;
}

std::string socksRequest(const HostPortPair& destination, const host::AbortFlag* abort) {
    std::string request = {4, 1, 0, 0};
    boost::endian::store_big_u16(reinterpret_cast<unsigned char*>(&request[2]), destination.port());
    if (const auto address = findIPv4(destination.host(), abort))
        return request.append(reinterpret_cast<const char*>(&*address), 4) + '\0';
    // An address that can't exist: a name follows the empty user.
    return request.append({0, 0, 0, 1, 0}).append(destination.host()) + '\0';
}

// Asks the proxy for a tunnel. The error is that of the socket, if any.
bool negotiateSocks(CTCPSocket& socket, const std::string& request, int& error) {
    if (socket.writeString(request, error) != int(request.size())) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: error writing request " << error;
        return false;
    }
    uint8_t reply[8];
    if (socket.read(CTCPSocket::WaitAll, reply, sizeof reply, error) != sizeof reply) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: error reading response " << error;
        return false;
    }
    if (reply[0] != 0) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: Unknown version " << int(reply[0]);
        return false;
    }
    constexpr int granted = 0x5A;
    if (reply[1] != granted) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: rejected " << int(int8_t(reply[1]));
        return false;
    }
    LOG(SOCK_PROXY, INFO) << "SOCKS: Proxy negotiation successful";
    return true;
}

}  // namespace

Tunnel connectTo(const HostPortPair& server, const host::Wait& wait, std::string_view before,
                 std::string_view after) {
    auto socket = std::make_unique<CTCPSocket>();
    try {
        if (socket->connect(server.host(), server.port(), wait))
            return {std::move(socket)};
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << before << error.what() << after;
    }
    return {nullptr, socket->connectError()};
}

Tunnel connectDirectly(const ProxyCandidate& route, const host::Wait& wait) {
    const HostPortPair& destination = route.destination;
    Tunnel tunnel = connectTo(destination, wait, "DIRECT: exception connecting to proxy '", "'");
    if (tunnel.socket)
        LOG(SOCK_PROXY, INFO) << "DIRECT: Connected to [" << destination.host() << ":"
                              << destination.port() << "]";
    else
        LOG(SOCK_PROXY, ERROR) << "DIRECT: error connecting " << tunnel.error;
    return tunnel;
}

Tunnel connectThroughSocks(const ProxyCandidate& route, const host::Wait& wait) {
    const HostPortPair& destination = route.destination;
    if (destination.host().size() > longestSocksName) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: host name too long";
        return {};
    }
    Tunnel tunnel =
        connectTo(route.proxy.hostPort, wait, "SOCKS: exception connecting to proxy '", "'");
    if (!tunnel.socket) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: error connecting to proxy " << tunnel.error;
        return tunnel;
    }

    const SocketWatch watch(wait);
    const std::string request = socksRequest(destination, wait.abort);
    if (negotiateSocks(*tunnel.socket, request, tunnel.error))
        tunnel.socket->setTargetHost(destination.host(), destination.port());
    else
        tunnel.socket.reset();
    return tunnel;
}

}  // namespace net
