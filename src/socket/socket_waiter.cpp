#include "socket/socket_waiter.h"

#include <stdexcept>
#include <utility>

#include "host/socket_error.h"

void CMassSocketWaiter::setEvents(ASocket* socket, int events) {
    const int previous = getEvents(socket);
    if (events == previous)
        return;
    const int handle = int(socket->getHandle(events != 0));
    if (!m_sockets.watch(handle, events & Read, events & Write, socket) && events != 0)
        throw std::runtime_error("CSocketWaiter::wait -- error calling select -- " +
                                 ASocket::errorText(host::keepSocketError()));
    if (events == 0) {
        m_registrations.erase(socket);
        return;
    }
    Registration& registration = m_registrations[socket];
    registration.events = events;
    if (previous == 0)
        registration.number = ++m_lastNumber;
    suspect(socket, registration);
}

// Its next bytes may be in the socket already, where the system doesn't see them.
void CMassSocketWaiter::suspect(ASocket* socket, Registration& registration) {
    if (!std::exchange(registration.isSuspected, true))
        m_suspected.push_back(socket);
}

int CMassSocketWaiter::getEvents(ASocket* socket) const {
    const auto entry = m_registrations.find(socket);
    return entry == m_registrations.end() ? 0 : entry->second.events;
}

void CMassSocketWaiter::setContext(ASocket* socket, void* context) {
    const auto entry = m_registrations.find(socket);
    if (entry != m_registrations.end())
        entry->second.context = context;
}

bool CMassSocketWaiter::wait(Result& result, const host::Wait& wait) {
    result.m_waiter = this;
    result.m_ready.clear();
    result.m_next = 0;

    std::erase_if(m_suspected, [&](ASocket* socket) {
        const auto entry = m_registrations.find(socket);
        if (entry == m_registrations.end())
            return true;
        Registration& registration = entry->second;
        registration.isSuspected = registration.events & Read && socket->hasPendingData();
        if (registration.isSuspected)
            result.m_ready.push_back({socket, Read, registration.number, registration.context});
        return !registration.isSuspected;
    });

    const host::Wait onlyLook{std::chrono::milliseconds(0)};
    for (const auto& ready : m_sockets.wait(result.m_ready.empty() ? wait : onlyLook)) {
        ASocket* const socket = static_cast<ASocket*>(ready.context);
        Registration& registration = m_registrations.at(socket);
        const int events =
            registration.events & ((ready.readable ? Read : 0) | (ready.writable ? Write : 0));
        result.m_ready.push_back({socket, events, registration.number, registration.context});
        suspect(socket, registration);
    }
    return !result.m_ready.empty();
}

bool CMassSocketWaiter::Result::next() {
    while (m_next < m_ready.size()) {
        const Ready& ready = m_ready[m_next++];
        const auto entry = m_waiter->m_registrations.find(ready.socket);
        if (entry != m_waiter->m_registrations.end() && entry->second.number == ready.number)
            return true;
    }
    return false;
}
