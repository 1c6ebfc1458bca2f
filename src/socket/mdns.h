#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

// Finds services that machines of the local networks announce (multicast DNS).
namespace mdns {

// What one machine has answered. Nobody vouches for it.
struct QueryResult {
    struct Service {
        uint16_t priority = 0, weight = 0, port = 0;
        std::string target;
    };

    std::string name;
    std::string ipv4Address, ipv6Address;
    Service srv;
    std::vector<std::pair<std::string, std::string>> txt;  // keys with values
};

enum RecordType : uint16_t { A = 1, PTR = 12, TXT = 16, AAAA = 28, SRV = 33 };

class mDNS {
public:
    // Asks on all local networks and returns when nothing has come for `listenTimeout`, at the
    // latest after ten times that or 256 answers, or when the calling thread is asked to stop.
    // `onResult` gets each answer at once. Throws std::runtime_error when there is no network.
    std::vector<QueryResult> executeQuery(const std::string& serviceName, uint16_t recordType,
                                          const std::function<void(QueryResult&)>& onResult,
                                          std::chrono::milliseconds listenTimeout);
};

// Where the queries of this process tell what they do, line by line. Until this is called it is the
// standard output.
using LogSink = std::function<void(const std::string& line)>;
void setLogSink(LogSink sink);

}  // namespace mdns
