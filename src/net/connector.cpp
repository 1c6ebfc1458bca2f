#include "net/connector.h"

#include <netinet/in.h>

#include <cstring>
#include <optional>

#include "socket/socket_watch.h"

using net::AddressList;
using net::HostPortPair;

namespace {

constexpr size_t longestSocksName = 490;

// The first address of the host, when it is an IPv4 one.
std::optional<in_addr> findIPv4(const std::string& host) {
    const AddressList found = AddressList::lookup(host, AddressList::defaultFamily());
    if (found.status != 0)
        return {};
    if (found.addresses.empty()) {
        LOG(SOCK_PROXY, DBG1) << "No addresses found; falling back to v4a.";
        return {};
    }
    const net::SocketAddress& first = found.addresses.front();
    if (first.family() != AF_INET) {
        LOG(SOCK_PROXY, DBG1) << "Non IPv4 address found first; falling back to v4a.";
        return {};
    }
    return reinterpret_cast<const sockaddr_in*>(first.get())->sin_addr;
}

std::string socksRequest(const HostPortPair& destination) {
    std::string request = {4, 1, char(destination.port() >> 8), char(destination.port())};
    if (const auto address = findIPv4(destination.host()))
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

std::unique_ptr<CTCPSocket> CProxyDirect::connect(const HostPortPair& destination,
                                                  const HostPortPair&, int timeoutMs,
                                                  const AbortFlag& abort) {
    auto socket = std::make_unique<CTCPSocket>();
    try {
        if (socket->connect(destination.host(), destination.port(),
                            {std::chrono::milliseconds(timeoutMs), &abort})) {
            LOG(SOCK_PROXY, INFO) << "DIRECT: Connected to [" << destination.host() << ":"
                                  << destination.port() << "]";
            return socket;
        }
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "DIRECT: exception connecting to proxy '" << error.what() << "'";
    }
    m_lastError = socket->connectError();
    LOG(SOCK_PROXY, ERROR) << "DIRECT: error connecting " << m_lastError;
    return nullptr;
}

std::unique_ptr<CTCPSocket> CProxySOCKS::connect(const HostPortPair& destination,
                                                 const HostPortPair& proxy, int timeoutMs,
                                                 const AbortFlag& abort) {
    if (destination.host().size() > longestSocksName) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: host name too long";
        return nullptr;
    }
    auto socket = std::make_unique<CTCPSocket>();
    bool isConnected = false;
    try {
        isConnected = socket->connect(proxy.host(), proxy.port(),
                                      {std::chrono::milliseconds(timeoutMs), &abort});
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "SOCKS: exception connecting to proxy '" << error.what() << "'";
    }
    if (!isConnected) {
        m_lastError = socket->connectError();
        LOG(SOCK_PROXY, ERROR) << "SOCKS: error connecting to proxy " << m_lastError;
        return nullptr;
    }

    const std::string request = socksRequest(destination);
    const SocketWatch watch({std::chrono::milliseconds(timeoutMs), &abort});
    if (!negotiateSocks(*socket, request, m_lastError))
        return nullptr;
    socket->setTargetHost(destination.host(), destination.port());
    return socket;
}
