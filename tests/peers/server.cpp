#include "peers/server.h"

#include <fcntl.h>
#include <poll.h>

#include <stdexcept>

namespace peers {

Listener::Listener(const net::Bytes& at) {
    net::SocketAddress address(at, 0);
    m_handle = host::Descriptor(socket(address.family(), SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (bind(handle(), address.get(), address.size) != 0 || listen(handle(), SOMAXCONN) != 0 ||
        getsockname(handle(), address.get(), &address.size) != 0)
        throw std::runtime_error("no port to listen on");
    m_port = address.port();
}

SOCKET Listener::accept() const {
    pollfd connection{handle(), POLLIN, 0};
    if (poll(&connection, 1, 60'000) != 1)
        throw std::runtime_error("nobody connects");
    return SOCKET(accept4(handle(), nullptr, nullptr, SOCK_CLOEXEC));
}

Server::Server(Serve serve) : m_serve(std::move(serve)) {
    m_thread = std::thread([this] { acceptAll(); });
}

Server::~Server() {
    m_end.signal();
    m_thread.join();
    for (Connection& connection : m_connections) {
        {
            const std::lock_guard lock(m_mutex);
            shutdown(connection.handle.get(), SHUT_RDWR);
        }
        connection.thread.join();
    }
}

void Server::acceptAll() {
    host::Watched listener{m_listener.handle(), true, false};
    while (host::waitForSockets({&listener, 1}, {std::chrono::milliseconds(-1)}, &m_end) > 0) {
        const SOCKET handle = m_listener.accept();
        Connection& connection = m_connections.emplace_back();
        connection.handle = host::Descriptor(fcntl(int(handle), F_DUPFD_CLOEXEC, 0));
        connection.thread = std::thread([this, handle, &connection] {
            serveOne(handle);
            const std::lock_guard lock(m_mutex);
            connection.handle = host::Descriptor();
        });
    }
}

void Server::serveOne(SOCKET handle) const {
    try {
        CTCPSocket client;
        client.donateConnectedSocketHandle(handle, {}, 0, {}, 0);
        m_serve(client);
    } catch (const std::exception&) {
        // The client went away, or didn't like our certificate.
    }
}

TLSSettings identity(const host::TestCertificates& certificates, const std::string& name) {
    TLSSettings settings;
    settings.certificateFile = certificates.pem(name);
    settings.keyFile = certificates.key(name);
    return settings;
}

std::unique_ptr<CTCPSocket> startTLS(CTCPSocket& client, const TLSSettings& settings) {
    auto secure = std::make_unique<COpenSSLSocket>(COpenSSLSocket::Server, settings);
    const SOCKET handle = client.getHandle();
    client.releaseHandle();
    secure->donateConnectedSocketHandle(handle, {}, 0, {}, 0);
    return secure;
}

void send(CTCPSocket& client, std::string_view text) {
    int error;
    client.writeString(text, error);
}

std::string readHead(CTCPSocket& client) {
    std::string head;
    char line[4096];
    int error;
    while (client.readLine(line, sizeof line, error) > 0)
        head += std::string(line) + '\n';
    return head;
}

std::string readAll(CTCPSocket& client) {
    std::string text;
    char piece[4096];
    int count, error;
    while ((count = client.read(CTCPSocket::WaitSome, piece, sizeof piece, error)) > 0)
        text.append(piece, size_t(count));
    return text;
}

void stall(CTCPSocket& client) {
    pollfd closed{int(client.getHandle()), POLLRDHUP, 0};
    poll(&closed, 1, -1);
}

void flood(CTCPSocket& client) {
    const std::string piece(65536, 'x');
    int error;
    while (client.write(CTCPSocket::WaitAll, piece.data(), int(piece.size()), error) > 0)
        ;
}

void cutOff(CTCPSocket& client) {
    const sockaddr nobody{AF_UNSPEC, {}};
    if (connect(int(client.getHandle()), &nobody, sizeof nobody) != 0)
        throw std::runtime_error("the connection can't be broken");
}

void relay(CTCPSocket& client, uint16_t port) {
    CTCPSocket server;
    server.connect("127.0.0.1", port);
    host::Watched ends[] = {{int(client.getHandle()), true, false},
                            {int(server.getHandle()), true, false}};
    while (host::waitForSockets(ends, {std::chrono::milliseconds(-1)}) > 0) {
        for (const bool fromClient : {true, false}) {
            if (!ends[fromClient ? 0 : 1].readable)
                continue;
            char bytes[4096];
            int error;
            const int count = (fromClient ? client : server)
                                  .read(CTCPSocket::WaitSome, bytes, sizeof bytes, error);
            if (count <= 0)
                return;
            (fromClient ? server : client).write(CTCPSocket::WaitAll, bytes, count, error);
        }
    }
}

}  // namespace peers
