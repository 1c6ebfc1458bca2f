#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/wait.h"
#include "socket/address.h"
#include "socket/socket.h"

// A bound UDP socket. What fails throws.
class CUDPSocket : public ASocket {
public:
    // The address is one of this machine in numbers; empty: all of IPv4.
    explicit CUDPSocket(uint16_t port, const std::string& bindAddress = {});

    // One datagram, cut to the buffer. 0 when it is empty, or none has come.
    int readUDP(void* buffer, int size, std::string& fromAddress, uint16_t& fromPort,
                const host::Wait& wait = {}, bool peek = false);

    enum Flags { Blocking = 1, Broadcast = 2 };

    // To an address of this socket's own kind. An empty host or port is that of the socket.
    int writeUDP(const std::string& host, uint16_t port, std::string_view data, unsigned flags);
    // From a socket made for this datagram. Without `throwOnError` a datagram that doesn't leave is
    // -1, but a host that nobody knows still throws.
    static int sendUDP(const std::string& host, uint16_t port, std::string_view data,
                       unsigned flags, bool throwOnError = true);
    // The same from any socket. With port 0 the address has one already.
    static int sendUDP(SOCKET handle, net::SocketAddress to, uint16_t port, std::string_view data,
                       unsigned flags, bool throwOnError = true);

private:
    CUDPSocket() = default;

    void createSocketHandle(int family);
    std::vector<net::SocketAddress> lookup(std::string_view method, const std::string& host) const;

    net::SocketAddress m_bound;
};
