#include "peers/dns.h"

#include <netinet/in.h>

#include <cstring>
#include <sstream>
#include <stdexcept>

#include "socket/host_port_pair.h"

namespace peers {

namespace {

constexpr uint16_t multicastPort = 5353;

std::string number16(int number) {
    return {char(number >> 8), char(number)};
}

}  // namespace

DnsServer::DnsServer(Serve serve)
    : m_serve(std::move(serve)), m_socket(0, "127.0.0.1"), m_thread([this] { serveAll(); }) {}

DnsServer::DnsServer(const std::string& localAddress, Serve serve)
    : m_serve(std::move(serve)), m_socket(multicastPort) {
    net::Bytes address;
    net::addressStringToBytes(localAddress, &address);
    ip_mreq membership{{htonl(0xe00000fb)}, {}};
    memcpy(&membership.imr_interface, address.data(), sizeof membership.imr_interface);
    if (setsockopt(int(m_socket.getHandle()), IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership,
                   sizeof membership) != 0)
        throw std::runtime_error("can't listen to multicast DNS");
    m_thread = std::thread([this] { serveAll(); });
}

DnsServer::~DnsServer() {
    m_end.signal();
    m_thread.join();
}

std::string DnsServer::address() const {
    net::SocketAddress address;
    getsockname(int(m_socket.getHandle()), address.get(), &address.size);
    return net::HostPortPair(addressToString(address), address.port()).ToString();
}

void DnsServer::serveAll() {
    host::Watched watched{int(m_socket.getHandle()), true, false};
    while (host::waitForSockets({&watched, 1}, {std::chrono::milliseconds(-1)}, &m_end) > 0) {
        char question[2048];
        std::string host;
        uint16_t port;
        const int size = m_socket.readUDP(question, sizeof question, host, port);
        m_serve(std::string(question, size_t(size)), [&](const std::string& datagram) {
            m_socket.writeUDP(host, port, datagram, CUDPSocket::Blocking);
        });
    }
}

std::string dnsName(const std::string& name) {
    std::string bytes;
    std::istringstream labels(name);
    for (std::string label; std::getline(labels, label, '.');)
        bytes += char(label.size()) + label;
    return bytes + '\0';
}

std::string srvData(uint16_t priority, uint16_t weight, uint16_t port, const std::string& target) {
    return number16(priority) + number16(weight) + number16(port) + dnsName(target);
}

std::string dnsAnswer(const std::string& question, const std::vector<DnsRecord>& records,
                      int rcode) {
    constexpr size_t headerSize = 12;
    constexpr int answersRecursively = 0x8180;
    const size_t questionSize = strlen(question.c_str() + headerSize) + 1 + 4;
    std::string answer = question.substr(0, 2) + number16(answersRecursively | rcode) +
                         number16(1) + number16(int(records.size())) + number16(0) + number16(0) +
                         question.substr(headerSize, questionSize);
    for (const DnsRecord& record : records)
        answer += dnsName(record.name) + number16(record.type) + number16(1) + number16(0) +
                  number16(60) + number16(int(record.data.size())) + record.data;
    return answer;
}

}  // namespace peers
