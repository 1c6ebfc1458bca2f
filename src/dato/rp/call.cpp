#include "dato/rp/call.h"

#include <stdexcept>

#include "runtime/thread.h"

namespace dato::rp {

BoundCall::BoundCall(Client& client, std::string bindName, host::Wait wait, std::string objectId,
                     bool isSecret)
    : m_stake(client.m_stake),
      m_bindName(std::move(bindName)),
      m_wait(wait),
      m_objectId(std::move(objectId)),
      m_isSecret(isSecret) {}

// Holds the stake until the answer is there, so that the client stays as long.
template <class Use>
auto BoundCall::withClient(Use use) const {
    const host::Waiting waiting(
        {m_wait.limit, m_wait.abort ? m_wait.abort : &AThread::current().stopFlag()});
    const auto lock = host::lockWithin(m_stake->mutex, waiting);
    if (!lock)
        throw CallTimeout("timed out waiting for exclusive access to Client");
    if (!m_stake->owner)
        throw std::runtime_error(
            "Call::operator() -- not initialized or Client has been destroyed");
    return use(*m_stake->owner, waiting.rest());
}

std::string BoundCall::invoke(std::string args) const {
    return withClient([&](Client& client, const host::Wait& wait) {
        return client.invoke(m_bindName, std::move(args), wait, m_isSecret, m_objectId);
    });
}

void BoundCall::post(std::string args) const {
    withClient([&](Client& client, const host::Wait&) {
        client.post(m_bindName, std::move(args), m_isSecret, m_objectId);
    });
}

}  // namespace dato::rp
