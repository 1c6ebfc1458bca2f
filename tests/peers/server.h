#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "host/descriptor.h"
#include "host/socket_wait.h"
#include "host/test_certificates.h"
#include "socket/tls_socket.h"

// Servers that do to a client what a test wants. A test says it in a function that runs for each
// connection, on a thread of its own; when it returns, the connection is closed.
//
//     peers::Server server([](CTCPSocket& client) {
//         peers::readHead(client);
//         peers::send(client, "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhel");
//         peers::stall(client);
//     });
//     socket.connect("localhost", server.port());
//
// With TLS, now or after a few words in plain text:
//
//     const host::TestHost machine;
//     const host::TestCertificates certificates(machine);
//     certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
//     certificates.make("server", "/CN=Server", {"subjectAltName=DNS:localhost"}, "root");
//     TestSite site;
//     site.trust({certificates.der("root")});
//     peers::Server server([&](CTCPSocket& client) {
//         const auto secure = peers::startTLS(client, peers::identity(certificates, "server"));
//         peers::flood(*secure);
//     });
namespace peers {

// A free port, of 127.0.0.1 unless told otherwise, on which connections wait to be accepted.
class Listener {
public:
    explicit Listener(const net::Bytes& at = {127, 0, 0, 1});

    uint16_t port() const { return m_port; }
    int handle() const { return m_handle.get(); }
    SOCKET accept() const;  // waits for one, for a minute

private:
    host::Descriptor m_handle;
    uint16_t m_port = 0;
};

class Server {
public:
    using Serve = std::function<void(CTCPSocket& client)>;

    explicit Server(Serve serve);
    ~Server();  // breaks the connections that are left

    uint16_t port() const { return m_listener.port(); }

private:
    void acceptAll();
    void serveOne(SOCKET handle) const;

    struct Connection {
        host::Descriptor handle;  // a second one, to break the connection with
        std::thread thread;
    };

    Serve m_serve;
    Listener m_listener;
    host::WakeUp m_end;
    std::mutex m_mutex;                    // for the handles
    std::deque<Connection> m_connections;  // of the thread below
    std::thread m_thread;
};

TLSSettings identity(const host::TestCertificates& certificates, const std::string& name);
// Goes on with the client's connection.
std::unique_ptr<CTCPSocket> startTLS(CTCPSocket& client, const TLSSettings& settings);

void send(CTCPSocket& client, std::string_view text);
std::string readHead(CTCPSocket& client);  // up to the first empty line, with line feeds only
std::string readAll(CTCPSocket& client);   // until the client closes
void stall(CTCPSocket& client);            // neither says nor hears anything until it closes
void flood(CTCPSocket& client);            // sends until it closes
void cutOff(CTCPSocket& client);           // breaks the connection without a goodbye
// Joins the client with a server on this machine, until one of them closes.
void relay(CTCPSocket& client, uint16_t port);

}  // namespace peers
