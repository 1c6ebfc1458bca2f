#include "socket/failing_peers.h"

#include <mutex>

#include "runtime/clocks.h"

namespace net {
namespace {

struct Failures {
    std::mutex mutex;
    std::map<std::string, int64_t> times;
};

Failures& failures() {
    static Failures& failures = *new Failures;
    return failures;
}

}  // namespace

void setFailing(const std::string& peer, bool isFailing) {
    constexpr size_t most = 1000;  // a DNS server may lead us to others without end
    Failures& known = failures();
    const std::lock_guard lock(known.mutex);
    known.times.erase(peer);
    if (!isFailing)
        return;
    if (known.times.size() == most)
        known.times.clear();
    known.times[peer] = clocks::monotonicMicroseconds();
}

std::map<std::string, int64_t> failingPeers() {
    constexpr int64_t aDay = clocks::aDay * 1000000;
    Failures& known = failures();
    const std::lock_guard lock(known.mutex);
    const int64_t now = clocks::monotonicMicroseconds();
    std::erase_if(known.times, [&](const auto& entry) { return now - entry.second > aDay; });
    return known.times;
}

}  // namespace net
