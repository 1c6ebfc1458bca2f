#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/error.h"
#include "host/wait.h"

// The network around this machine. Host names are looked up with getaddrinfo().
namespace host {

using Bytes = std::vector<uint8_t>;  // addresses in network order

struct Interface {
    std::string name;
    bool up = true, loopback = false;
    bool internal = false;  // a bridge that only containers and virtual machines of this one are on
    Bytes hardware;
    std::vector<std::pair<Bytes, uint16_t>> addresses;  // with the length of the prefix
    std::vector<Bytes> gateways;                        // to everywhere
};
Result<std::vector<Interface>> interfaces();

// Of a machine that the interface reaches directly. TimedOut: none has answered yet. It goes on
// being asked, so ask for several without waiting before you wait for the first.
Result<Bytes> hardwareAddressOf(const Bytes& neighbour, std::string_view interface,
                                const Waiting& waiting);

struct SrvRecord {
    uint16_t priority, weight, port;
    std::string target;
};
// The DNS server's SRV records, in its order. DnsNameUnknown: there is no such name,
// DnsRecordsMissing: it has none, TimedOut: no server could tell.
Result<std::vector<SrvRecord>> serviceRecords(std::string_view name);

}  // namespace host
