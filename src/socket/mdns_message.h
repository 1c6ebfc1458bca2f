#pragma once

#include <optional>
#include <string_view>

#include "socket/mdns.h"

// The datagrams of multicast DNS.
namespace mdns {

// None for a name that can't be written, as a part of it is empty or has more than 63 bytes.
std::optional<std::string> makeQuestion(std::string_view serviceName, uint16_t recordType);

// Fills the result with what the datagram holds, whatever that is. Returns the number of records.
int readResponse(std::string_view datagram, const std::string& sender, QueryResult& result,
                 const LogSink& log);

}  // namespace mdns
