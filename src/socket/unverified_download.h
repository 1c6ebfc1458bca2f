#pragma once

#include <functional>
#include <string>
#include <vector>

#include "host/wait.h"

namespace net {

constexpr size_t largestDownload = 16 << 20;

// What a proxy has at an address in the network. Throws std::exception when it can't be had.
using AskProxy = std::function<std::string(const std::string& address)>;

// What plain HTTP servers have at some addresses, for what carries a signature of its own. They are
// asked all at the same time, first through the proxy if there is one. An empty text for each that
// can't be had in time.
std::vector<std::string> downloadUnverified(const std::vector<std::string>& addresses,
                                            const AskProxy& proxy, const host::Wait& wait);

}  // namespace net
