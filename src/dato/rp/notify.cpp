/*
 * Remembers an event's last values and has the server send them to its subscribers. Before the
 * first publish() there is no stake, so the other methods find nothing to do and only a
 * notification throws.
 */
#include "dato/rp/notify.h"

#include <stdexcept>

#include "dato/rp/server.h"

namespace dato::rp::detail {

bool NotifyBase::noSubscribers() const {
    if (!m_stake)
        return true;
    const std::lock_guard lock(m_stake->mutex);
    return m_subscribers.empty();
}

void NotifyBase::forgetLast() {
    if (!m_stake)
        return;
    const std::lock_guard lock(m_stake->mutex);
    m_last.reset();
}

void NotifyBase::notify(std::string args) {
    if (m_stake) {
        const std::lock_guard lock(m_stake->mutex);
        if (!m_name.empty()) {
            // Stored first, because sendLast() reads the values from here.
            m_last = std::move(args);
            for (const auto& [client, subscriber] : m_subscribers)
                m_stake->owner->sendLast(*this, subscriber, {});
            return;
        }
    }
    throw std::runtime_error(
        "This Notify object has not been initalized by passing it to Server::publish() or has "
        "since been unpublished");
}

void NotifyBase::unpublish() {
    if (!m_stake)
        return;
    const std::lock_guard lock(m_stake->mutex);
    // ~Server() unpublishes everything before it clears the owner, so a name implies an owner.
    if (!m_name.empty())
        m_stake->owner->unpublish(*this);
}

}  // namespace dato::rp::detail
