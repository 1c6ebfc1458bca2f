#include "socket/mdns.h"

#include <net/if.h>
#include <netinet/in.h>

#include <algorithm>
#include <array>
#include <iostream>
#include <mutex>
#include <stdexcept>

#include "host/network.h"
#include "host/socket_error.h"
#include "host/socket_wait.h"
#include "runtime/thread.h"
#include "socket/address.h"
#include "socket/mdns_message.h"
#include "socket/socket.h"

namespace mdns {

namespace {

struct Log {
    std::mutex mutex;
    LogSink sink = [](const std::string& line) { std::cout << line << std::endl; };
};

Log& processLog() {
    static Log& log = *new Log;  // threads may outlive static objects
    return log;
}

LogSink logSink() {
    std::lock_guard lock(processLog().mutex);
    return processLog().sink;
}

// Whom to ask.
net::SocketAddress groupOf(int family) {
    constexpr uint16_t port = 5353;
    if (family == AF_INET)
        return {{224, 0, 0, 251}, port};
    return {{0xff, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xfb}, port};
}

// A socket that asks from one address of this machine, and so in that address' network.
struct Link {
    host::Descriptor socket;
    net::SocketAddress group;
};

// Without a socket when the address can't be used.
Link openLink(const net::Bytes& address, const std::string& interface) {
    net::SocketAddress local(address, 0);
    const bool isIPv4 = local.family() == AF_INET;
    Link link{host::Descriptor(socket(local.family(), SOCK_DGRAM | SOCK_CLOEXEC, 0)),
              groupOf(local.family())};
    int error;
    if (isIPv4) {
        error = setsockopt(link.socket.get(), IPPROTO_IP, IP_MULTICAST_IF, address.data(),
                           socklen_t(address.size()));
    } else {
        const unsigned index = if_nametoindex(interface.c_str());
        reinterpret_cast<sockaddr_in6*>(local.get())->sin6_scope_id = index;
        error =
            setsockopt(link.socket.get(), IPPROTO_IPV6, IPV6_MULTICAST_IF, &index, sizeof index);
    }
    if (error || bind(link.socket.get(), local.get(), local.size) != 0)
        link.socket = host::Descriptor();
    return link;
}

std::vector<Link> openLinks(const LogSink& log) {
    constexpr size_t mostLinks = 32;
    std::vector<Link> links;
    const auto interfaces = host::interfaces();
    if (!interfaces) {
        log("Failed to get network adapter addresses");
        return links;
    }
    for (const host::Interface& interface : *interfaces) {
        for (const auto& [address, prefixLength] : interface.addresses) {
            const std::string text = addressToString(net::SocketAddress(address, 0));
            if (!interface.up || text == "127.0.0.1" || text == "::1" || links.size() == mostLinks)
                continue;
            Link link = openLink(address, interface.name);
            if (!link.socket)
                continue;
            log((address.size() == 4 ? "Local IPv4 address: " : "Local IPv6 address: ") + text);
            links.push_back(std::move(link));
        }
    }
    return links;
}

void ask(const std::vector<Link>& links, const std::string& question, const LogSink& log) {
    for (const Link& link : links) {
        if (sendto(link.socket.get(), question.data(), question.size(), 0, link.group.get(),
                   link.group.size) < 0)
            log("Failed to send mDNS query: " + ASocket::errorText(host::keepSocketError()));
    }
}

int receive(int socket, QueryResult& result, const LogSink& log) {
    std::array<char, 2048> datagram;
    net::SocketAddress sender;
    const ssize_t size = recvfrom(socket, datagram.data(), datagram.size(), MSG_DONTWAIT,
                                  sender.get(), &sender.size);
    if (size <= 0)
        return 0;
    const std::string host = addressToString(sender);
    const std::string name = sender.family() == AF_INET ? host : "[" + host + "]";
    return readResponse({datagram.data(), size_t(size)}, name + ":" + std::to_string(sender.port()),
                        result, log);
}

}  // namespace

std::vector<QueryResult> mDNS::executeQuery(const std::string& serviceName, uint16_t recordType,
                                            const std::function<void(QueryResult&)>& onResult,
                                            std::chrono::milliseconds listenTimeout) {
    constexpr size_t mostResults = 256;
    constexpr int mostTimeouts = 10;
    const LogSink log = logSink();
    const std::vector<Link> links = openLinks(log);
    if (links.empty()) {
        log("Failed to open any client sockets");
        throw std::runtime_error("Failed to open any client sockets");
    }
    log("Opened " + std::to_string(links.size()) + " sockets for mDNS query");

    std::vector<QueryResult> results;
    const auto question = makeQuestion(serviceName, recordType);
    if (!question) {
        log("Failed to send mDNS query: no service can have the name " + serviceName);
        return results;
    }
    log("Sending mDNS query: " + serviceName + " [" + std::to_string(recordType) + "]");
    ask(links, *question, log);

    log("Reading mDNS query replies");
    std::vector<host::Watched> sockets;
    for (const Link& link : links)
        sockets.push_back({link.socket.get(), true, false});
    const host::Waiting waiting({mostTimeouts * listenTimeout, &AThread::current().stopFlag()});
    for (int attempt = 1; results.size() < mostResults && !waiting.over(); ++attempt) {
        log("Listen attempt " + std::to_string(attempt));
        host::Wait wait = waiting.rest();
        wait.limit = std::min(wait.limit, listenTimeout);
        const int ready = host::waitForSockets(sockets, wait);
        log("Listen attempt returned " + std::to_string(ready));
        if (ready <= 0)
            break;
        for (size_t i = 0; i < sockets.size() && results.size() < mostResults; ++i) {
            if (!sockets[i].readable)
                continue;
            log("Received reply on socket " + std::to_string(i) + ", attempting to read response");
            QueryResult result;
            const int records = receive(sockets[i].socket, result, log);
            if (records == 0) {
                log("Garbage or unwanted response,  ignoring");
                continue;
            }
            log("Received " + std::to_string(records) + " records,  processing result");
            results.push_back(std::move(result));
            onResult(results.back());
        }
    }
    log("Read [" + std::to_string(results.size()) + "] records");
    return results;
}

void setLogSink(LogSink sink) {
    std::lock_guard lock(processLog().mutex);
    processLog().sink = std::move(sink);
}

}  // namespace mdns
