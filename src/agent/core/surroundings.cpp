#include "agent/core/surroundings.h"

#include <cstdlib>
#include <utility>

#include "log/log.h"
#include "net/present_network.h"
#include "platform/environment.h"
#include "runtime/clocks.h"

namespace harlen {
namespace {

std::string networkHere() {
    return isNetworkThere() ? computeNetworkFingerprint() : "";
}

}  // namespace

Surroundings::Surroundings(HarlenClientSettings& settings)
    : m_settings(settings),
      m_network(networkHere()),
      // Not all at once after a power failure.
      m_nextCheck(clocks::monotonicSeconds() + 10 + std::rand() % 21) {}

bool Surroundings::isNetworkNew() {
    const std::string before = std::exchange(m_network, networkHere());
    return !m_network.empty() && m_network != before;
}

void Surroundings::noteNetwork() {
    m_network = networkHere();
}

bool Surroundings::haveChanged(bool hasStartedAfresh) {
    const int64_t now = clocks::monotonicSeconds();
    if (now <= m_nextCheck)
        return false;
    m_nextCheck = now + 300;
    const bool doesUserCount = m_user || !hasStartedAfresh;
    const bool hasUserChanged = this->hasUserChanged() && doesUserCount;
    return hasNetworkChanged() || hasUserChanged;
}

bool Surroundings::hasNetworkChanged() {
    LOG(HARLEN_CLIENT, DBG2) << "Checking NICs to see if they have changed";
    const std::string before = m_settings.networkFingerprint();
    const std::string now = computeNetworkFingerprint();
    if (now == before) {
        LOG(HARLEN_CLIENT, DBG2) << "NICs are unchanged.";
        return false;
    }
    m_settings.setNetworkFingerprint(now);
    if (before.empty())
        return false;
    LOG(HARLEN_CLIENT, NOTICE) << "Network interfaces have changed";
    return true;
}

bool Surroundings::hasUserChanged() {
    const std::string user = CEnvironment::GetUserName();
    LOG(HARLEN_CLIENT, DBG2) << "Checking console user to see if has changed.  Current = [" << user
                             << "]";
    if (m_user == user) {
        LOG(HARLEN_CLIENT, DBG2) << "No console user changed.";
        return false;
    }
    if (m_user)
        LOG(HARLEN_CLIENT, NOTICE)
            << "Console user has changed from our previous value of [" << *m_user << "]";
    else
        LOG(HARLEN_CLIENT, NOTICE) << "Initializing to our current value for user";
    m_user = user;
    return true;
}

}  // namespace harlen
