#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>

namespace net {

// Peers that take connections and are then of no use: addresses by their text, and proxies by their
// URI. Whoever knows several ways puts these last. The process remembers them for a day. Any thread
// may call.
void setFailing(const std::string& peer, bool isFailing = true);
// When each failed last, in monotonic microseconds.
std::map<std::string, int64_t> failingPeers();

// Of several the one that failed last comes last. The others stay in their order.
template <class Ways, class Name>
void putFailingLast(Ways& ways, Name nameOf) {
    const auto failing = failingPeers();
    std::ranges::stable_sort(ways, {}, [&](const auto& way) {
        const auto found = failing.find(nameOf(way));
        return found == failing.end() ? 0 : found->second;
    });
}

}  // namespace net
