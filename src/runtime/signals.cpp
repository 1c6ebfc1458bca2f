#include "runtime/signals.h"

namespace signals {

void has_slots::add(const std::shared_ptr<detail::Connection>& connection) {
    std::lock_guard lock(m_mutex);
    if (m_connections.size() == m_connections.capacity())
        std::erase_if(m_connections,
                      [](const auto& old) { return old.list->isOver(old.connection); });
    m_connections.push_back({connection->list(), connection});
}

void has_slots::disconnect_all() {
    std::unique_lock lock(m_mutex);
    // They stay here: a slot that disconnects itself may still run when another thread comes to
    // destroy the receiver.
    const auto connections = m_connections;
    lock.unlock();
    for (const auto& each : connections)
        each.list->disconnect(each.connection);
}

}  // namespace signals
