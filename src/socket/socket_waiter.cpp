#include "socket/socket_waiter.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "host/socket_error.h"

namespace {

[[noreturn]] void failWait() {
    throw std::runtime_error("CSocketWaiter::wait -- error calling select -- " +
                             ASocket::errorText(host::lastSocketError()));
}

}  // namespace

void CSocketWaiter::addSocket(SOCKET handle) {
    m_sockets.push_back({int(handle), true, false});
}

void CSocketWaiter::addRead(const ASocket& socket) {
    addSocket(socket.getHandle(true));
    m_hasPendingData |= socket.hasPendingData();
}

void CSocketWaiter::addWrite(const ASocket& socket) {
    m_sockets.push_back({int(socket.getHandle(true)), false, true});
}

bool CSocketWaiter::wait(int timeoutMs, const AbortFlag* abort) {
    if (m_sockets.empty())
        throw std::runtime_error("CSocketWaiter::wait -- can't select on empty sets");
    const std::chrono::milliseconds limit(m_hasPendingData ? 0 : timeoutMs);
    const int ready = host::waitForSockets(m_sockets, {limit, abort});
    if (ready < 0)
        failWait();
    return ready > 0 || m_hasPendingData;
}

bool CSocketWaiter::isReadable(const ASocket& socket) const {
    return std::ranges::any_of(m_sockets, [&](const host::Watched& watched) {
        return watched.socket == int(socket.getHandle()) && watched.read &&
               (watched.readable || socket.hasPendingData());
    });
}

bool CSocketWaiter::isWritable(const ASocket& socket) const {
    return std::ranges::any_of(m_sockets, [&](const host::Watched& watched) {
        return watched.socket == int(socket.getHandle()) && watched.writable;
    });
}

void CMassSocketWaiter::setEvents(ASocket* socket, int events) {
    const int previous = getEvents(socket);
    if (events == previous)
        return;
    const int handle = int(socket->getHandle(events != 0));
    if (!m_sockets.watch(handle, events & Read, events & Write, socket) && events != 0)
        failWait();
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

bool CMassSocketWaiter::wait(Result& result, int timeoutMs) {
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

    const std::chrono::milliseconds limit(result.m_ready.empty() ? timeoutMs : 0);
    for (const auto& ready : m_sockets.wait({limit})) {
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
