#pragma once

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "host/socket_wait.h"
#include "socket/udp_socket.h"

// Servers for DNS and multicast DNS that answer what a test wants.
//
//     peers::DnsServer server([](const std::string& question, const auto& reply) {
//         reply(peers::dnsAnswer(question, {{"_ldap._tcp.example", 33,
//                                            peers::srvData(10, 0, 389, "ldap.example")}}));
//     });
//     machine.set({{"dnsServer", server.address()}});
namespace peers {

class DnsServer {
public:
    using Reply = std::function<void(const std::string& datagram)>;
    using Serve = std::function<void(const std::string& question, const Reply& reply)>;

    // On a free port of 127.0.0.1.
    explicit DnsServer(Serve serve);
    // For multicast DNS in the network of this local address.
    DnsServer(const std::string& localAddress, Serve serve);
    ~DnsServer();

    std::string address() const;  // with the port

private:
    void serveAll();

    Serve m_serve;
    CUDPSocket m_socket;
    host::WakeUp m_end;
    std::thread m_thread;
};

struct DnsRecord {
    std::string name;
    uint16_t type;
    std::string data;
};

std::string dnsName(const std::string& name);
std::string srvData(uint16_t priority, uint16_t weight, uint16_t port, const std::string& target);
// With the question's id and the question. An rcode other than 0 is an error.
std::string dnsAnswer(const std::string& question, const std::vector<DnsRecord>& records,
                      int rcode = 0);

}  // namespace peers
