/*
 * Sends and receives single datagrams. A socket made with a port is bound at once and stays with
 * the address family of its bind address, while the static sendUDP() by host makes a socket for
 * one datagram, of the family of the first address found. Both ways of sending end in the
 * sendUDP() that takes a handle, and host names pass through lookup(), which never returns an
 * empty list.
 */
#include "socket/udp_socket.h"

#include <algorithm>

#include "host/socket_error.h"
#include "host/socket_wait.h"
#include "log/log.h"

CUDPSocket::CUDPSocket(uint16_t port, const std::string& bindAddress) {
    const char* const method = "CUDPSocket::CUDPSocket";
    net::Bytes address(4, 0);
    // Takes numbers only and looks nothing up, so even "localhost" fails here.
    if (!bindAddress.empty() && !net::isAddress(net::addressStringToBytes(bindAddress, &address)))
        fail(method, "error creating listen address");
    m_bound = net::SocketAddress(address, port);

    createSocketHandle(m_bound.family());
    if (bind(int(getHandle()), m_bound.get(), m_bound.size) != 0)
        fail(method, "error binding to port -- " + errorText(host::keepSocketError()));
}

void CUDPSocket::createSocketHandle(int family) {
    const int handle = ::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (handle < 0)
        fail("CUDPSocket::createSocketHandle",
             "error creating socket handle -- " + errorText(host::keepSocketError()));
    adoptHandle(SOCKET(handle));
}

int CUDPSocket::readUDP(void* buffer, int size, std::string& fromAddress, uint16_t& fromPort,
                        const host::Wait& wait, bool peek) {
    host::Watched watched{int(getHandle()), true, false};
    // Whether the wait ended with a datagram or without isn't asked here; recvfrom() tells.
    host::waitForSockets({&watched, 1}, wait);
    net::SocketAddress from;
    const ssize_t count = recvfrom(int(getHandle()), buffer, size_t(size), peek ? MSG_PEEK : 0,
                                   from.get(), &from.size);
    // Keeps the error before another call can change it; the message below reads the kept one.
    if (count < 0 && host::keepSocketError() != host::SocketError::WouldBlock)
        fail("CUDPSocket::readUDP",
             "error reading from socket -- " + errorText(host::lastSocketError()));
    // The sender's address and port stay as they were, so they mean nothing after a 0.
    if (count <= 0)
        return 0;
    // A peek counts too: 3 bytes peeked at and then read add 6.
    m_bytesRead += size_t(count);
    fromAddress = addressToString(from);
    fromPort = from.port();
    return int(count);
}

int CUDPSocket::writeUDP(const std::string& host, uint16_t port, std::string_view data,
                         unsigned flags) {
    const char* const method = "CUDPSocket::writeUDP";
    const std::string name = host.empty() ? addressToString(m_bound) : host;
    const auto addresses = lookup(method, name);
    const auto address =
        std::ranges::find(addresses, m_bound.family(), &net::SocketAddress::family);
    if (address == addresses.end())
        fail(method, "DNS lookup found no addresses with our socket's address family. -- " + name);
    const int count = sendUDP(getHandle(), *address, port ? port : m_bound.port(), data, flags);
    // Never adds a -1, as sendUDP() throws here by default.
    m_bytesWritten += size_t(count);
    return count;
}

int CUDPSocket::sendUDP(const std::string& host, uint16_t port, std::string_view data,
                        unsigned flags, bool throwOnError) {
    CUDPSocket socket;
    const auto addresses = socket.lookup("CUDPSocket::sendUDP", host);
    // front() exists because lookup() throws when it finds nothing.
    socket.createSocketHandle(addresses.front().family());
    return sendUDP(socket.getHandle(), addresses.front(), port, data, flags, throwOnError);
}

std::vector<net::SocketAddress> CUDPSocket::lookup(std::string_view method,
                                                   const std::string& host) const {
    auto found = net::AddressList::lookup(host, net::AddressList::defaultFamily());
    if (found.addresses.empty()) {
        LOG(SOCK, NOTICE) << "Failed to resolve host " << host << " - status " << found.status;
        fail(method, "failed to lookup hostname in DNS -- " + host);
    }
    return std::move(found.addresses);
}

int CUDPSocket::sendUDP(SOCKET handle, net::SocketAddress to, uint16_t port, std::string_view data,
                        unsigned flags, bool throwOnError) {
    if (port != 0)
        to.setPort(port);
    // Set for each datagram, also to 0, so that an earlier Broadcast doesn't stay on a socket that
    // is used again.
    const int broadcast = bool(flags & Broadcast);
    if (setsockopt(int(handle), SOL_SOCKET, SO_BROADCAST, &broadcast, sizeof broadcast) != 0) {
        // Only logged: the datagram may leave all the same, and if not, sendto() reports it.
        const int error = host::keepSocketError();
        LOG(SOCK, DBG3) << "setsockopt call failed: " << error << "[" << errorText(error) << "]";
    }
    if (flags & Blocking) {
        host::Watched watched{int(handle), false, true};
        host::waitForSockets({&watched, 1}, {});
    }
    const ssize_t count = sendto(int(handle), data.data(), data.size(), 0, to.get(), to.size);
    if (count < 0 && throwOnError)
        throw std::runtime_error("CUDPSocket::sendUDP -- error writing -- " +
                                 errorText(host::keepSocketError()));
    return int(count);
}
