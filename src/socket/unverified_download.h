#pragma once

#include <optional>
#include <string>

#include "socket/host_port_pair.h"

namespace net {

// What a plain HTTP server has at an address, for what carries a signature of its own. An empty
// text when it can't be had within a few seconds. Asks the proxy first, if there is one.
std::string downloadUnverified(const std::string& address,
                               const std::optional<HostPortPair>& proxy);

}  // namespace net
