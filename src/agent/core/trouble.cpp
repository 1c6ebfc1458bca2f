#include "agent/core/trouble.h"

#include <vector>

#include "log/log.h"
#include "runtime/clocks.h"
#include "text/strings.h"

namespace harlen {

void Trouble::note(const std::string& host, const std::string& reason) {
    if (isTold(host) && m_byHost[host].reason == reason)
        return;
    m_byHost[host] = {reason, clocks::monotonicSeconds()};
    LOG(HARLEN_CLIENT, WARNING) << "Not connected: " << reason;

    std::vector<std::string> reasons;
    for (const auto& [name, each] : m_byHost)
        reasons.push_back(each.reason);
    m_settings.setTrouble(joinStrings(reasons, "\n"));
}

bool Trouble::isTold(const std::string& host) const {
    constexpr int64_t anHour = 3600;
    const auto known = m_byHost.find(host);
    return known != m_byHost.end() && clocks::monotonicSeconds() - known->second.told < anHour;
}

void Trouble::clear() {
    m_byHost.clear();
    m_settings.setTrouble({});
}

}  // namespace harlen
