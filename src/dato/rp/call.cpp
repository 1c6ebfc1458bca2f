#include "dato/rp/call.h"

#include <algorithm>
#include <chrono>
#include <stdexcept>

#include "host/wait.h"

namespace dato::rp {

BoundCall::BoundCall(Client& client, std::string bindName, int timeoutMs)
    : m_stake(client.m_stake), m_bindName(std::move(bindName)), m_timeoutMs(timeoutMs) {}

// Holds the stake until the answer is there, so that the client stays as long.
std::string BoundCall::invoke(std::string args) const {
    const host::Waiting time({std::chrono::milliseconds(m_timeoutMs)});
    const auto lock = host::lockWithin(m_stake->mutex, time);
    if (!lock)
        throw CallTimeout("timed out waiting for exclusive access to Client");
    if (!m_stake->owner)
        throw std::runtime_error(
            "Call::operator() -- not initialized or Client has been destroyed");
    return m_stake->owner->invoke(m_bindName, std::move(args),
                                  std::max(int(time.rest().limit.count()), 0));
}

}  // namespace dato::rp
