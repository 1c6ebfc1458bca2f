/*
 * Keeps the connections of a signal in a linked list and lets them be cut while slots run. Whoever
 * calls slots enters a Caller on its own stack into the list and takes it out when done.
 * Disconnecting first marks the connection, then waits until no Caller on another thread names it.
 * Marked connections leave the chain only when no emission is under way, and they are destroyed
 * after the mutex is released.
 */
#include "runtime/connections.h"

#include <cstdlib>

#include "host/thread.h"
#include "log/config.h"
#include "log/log.h"
#include "runtime/stack_trace.h"

namespace signals::detail {

std::atomic<bool> check_emit_thread = false;

void Connection::checkThread() {
    uint32_t first = 0;
    const uint32_t current = host::threadId();
    // 0 means no emission yet. If thread 7 comes first, 0 becomes 7; later the exchange fails and
    // loads 7 into first, which lets thread 7 pass and stops thread 9.
    if (m_firstThread.compare_exchange_strong(first, current) || first == current)
        return;
    logStackTrace(__FILE__, __LINE__);
    LOG(UTIL, ERROR) << "signal was emitted originally in thread t" << first
                     << " but was just emitted in thread t" << current;
    tavlo::flush();
    std::abort();
}

ConnectionList::Emission::Emission(ConnectionList& list) : m_list(list) {
    std::lock_guard lock(list.m_mutex);
    list.enter(m_caller);
    ++list.m_emissions;
    m_last = list.m_last;
    Connection* connection = list.m_first.get();
    while (connection && !connection->m_connected)
        connection = connection->m_next.get();
    // Relaxed is enough here because disconnect() marks and looks under the same mutex.
    // Emission::next() stores without the mutex and needs the stronger order.
    m_caller.connection.store(connection, std::memory_order_relaxed);
}

ConnectionList::Emission::~Emission() {
    // Declared before the lock and so destroyed after it: the last connections may take the list,
    // and its mutex, with them.
    Dead dead;
    std::lock_guard lock(m_list.m_mutex);
    m_list.leave(m_caller);
    --m_list.m_emissions;
    dead = m_list.takeDead();
}

ConnectionList::QueuedCall::QueuedCall(Connection& connection) : m_list(*connection.m_list) {
    std::lock_guard lock(m_list.m_mutex);
    m_caller.connection = &connection;
    m_list.enter(m_caller);
    // Read under the lock: either disconnect() came first and the call is refused, or it finds
    // this Caller and waits for it.
    m_connected = connection.m_connected;
}

ConnectionList::QueuedCall::~QueuedCall() {
    std::lock_guard lock(m_list.m_mutex);
    m_list.leave(m_caller);
}

void ConnectionList::add(std::shared_ptr<Connection> connection) {
    std::lock_guard lock(m_mutex);
    auto& end = m_last ? m_last->m_next : m_first;
    m_last = connection.get();
    end = std::move(connection);
    ++m_count;
}

void ConnectionList::disconnect(const std::weak_ptr<Connection>& which) {
    Dead dead;
    std::shared_ptr<Connection> connection;
    std::unique_lock lock(m_mutex);
    // Holding the connection also holds its list, so the mutex and the condition outlive the wait
    // below.
    connection = which.lock();
    if (!connection)
        return;
    if (connection->m_connected.exchange(false)) {
        --m_count;
        m_hasDead = true;
        dead = takeDead();
    }
    // A slot that disconnects itself runs on this very thread and isn't waited for, or it would
    // wait for its own end.
    m_callEnded.wait(lock, [&] { return !runsElsewhere(*connection); });
}

void ConnectionList::disconnect(const has_slots* receiver) {
    std::vector<std::shared_ptr<Connection>> found;
    std::unique_lock lock(m_mutex);
    for (auto* link = &m_first; *link; link = &(*link)->m_next)
        if ((*link)->m_receiver == receiver)
            found.push_back(*link);
    // The other overload takes the same mutex, which isn't recursive, and may wait for a slot.
    lock.unlock();
    for (const auto& connection : found)
        disconnect(connection);
}

bool ConnectionList::isOver(const std::weak_ptr<Connection>& connection) {
    std::lock_guard lock(m_mutex);
    return connection.expired();
}

void ConnectionList::abandon() {
    Dead dead;
    std::lock_guard lock(m_mutex);
    m_abandoned = true;
    m_hasDead = true;
    dead = takeDead();
}

void ConnectionList::enter(Caller& caller) {
    caller.next = std::exchange(m_callers, &caller);
}

void ConnectionList::leave(Caller& caller) {
    Caller** link = &m_callers;
    // Callers of several threads end in any order, so the entry may stand anywhere. It must be in
    // the list, as the loop has no other end.
    while (*link != &caller)
        link = &(*link)->next;
    *link = caller.next;

    const Connection* connection = caller.connection;
    if (connection && !connection->m_connected)
        m_callEnded.notify_all();
}

bool ConnectionList::runsElsewhere(const Connection& connection) const {
    for (const Caller* caller = m_callers; caller; caller = caller->next)
        if (caller->connection == &connection && caller->thread != std::this_thread::get_id())
            return true;
    return false;
}

void ConnectionList::wakeWaiting() {
    // The lock makes sure that whoever has just looked is waiting by now.
    std::lock_guard lock(m_mutex);
    m_callEnded.notify_all();
}

// With its connections the captures of slots die, and maybe this list: the caller lets go of
// them after the lock.
ConnectionList::Dead ConnectionList::takeDead() {
    Dead dead;
    // m_hasDead stays set while emissions run, so the last of them to end does the removal.
    if (m_emissions > 0 || !m_hasDead)
        return dead;
    m_hasDead = false;
    m_last = nullptr;
    for (auto* link = &m_first; *link;) {
        if (m_abandoned || !(*link)->m_connected) {
            // Taking m_next out closes the gap: with A, B, C and B disconnected, A now points to
            // C. It also keeps a long chain from being destroyed recursively.
            dead.push_back(std::move(*link));
            *link = std::move(dead.back()->m_next);
        } else {
            m_last = link->get();
            link = &m_last->m_next;
        }
    }
    return dead;
}

}  // namespace signals::detail
