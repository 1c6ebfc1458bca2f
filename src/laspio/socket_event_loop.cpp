/*
 * Serves connections in rounds: wait for sockets, move their bytes, run posted events, then step
 * the connections that were triggered. Ready sockets don't run handlers directly but put their
 * connection into m_triggered, which stepTriggered() swaps into m_stepped. After the handlers, a
 * step sends waiting output and tells the waiter what to look for next. m_connections owns the
 * connections, so removal also has to take their raw pointers out of both lists.
 */
#include "laspio/socket_event_loop.h"

#include <algorithm>
#include <exception>

#include "log/log.h"

namespace laspio {

namespace {

// Whether it came to its end.
template <class Call>
bool runLogged(const char* place, Call call) {
    // A throw ends only this call, not the loop; the caller decides what becomes of the
    // connection.
    try {
        call();
        return true;
    } catch (const std::exception& error) {
        LOGF(LASPIO, FATAL_ERROR, "exception was thrown within %s -- %s", place, error.what());
    } catch (...) {
        LOGF(LASPIO, FATAL_ERROR, "unknown exception was thrown within %s", place);
    }
    return false;
}

}  // namespace

// The event may run at once and bring the queue's end: that waits for the visit.
void SELRunnableContext::enqueue(Task run) {
    const Gate::Visit visit(link()->gate);
    RunnableContext::enqueue(std::move(run));
    // Comes after the event is queued, or the loop could wake, find nothing and wait again.
    m_waiter.interrupt();
}

void SELRunnableContext::scheduleDelayedCallback(int64_t) {
    // The time isn't needed: the loop wakes and waitingTime() asks the queue anew.
    m_waiter.interrupt();
}

SocketEventLoop::SocketEventLoop() : m_context(m_waiter) {}

SocketEventLoop::~SocketEventLoop() {
    // Handlers' destructors may still call trigger(), which uses the map and m_triggered, so they
    // have to run while all members exist.
    removeAllConnections();
}

void SocketEventLoop::addConnection(std::unique_ptr<Connection> connection) {
    Connection& added = *connection;
    added.m_eventLoop = this;
    if (!added.stream().socket()) {
        LOGF(LASPIO, ERROR,
             "Ignoring invalid connection %s given to addConnection() since the socket was NULL",
             added.name().c_str());
        return;
    }
    m_connections.emplace(&added, std::move(connection));
    LOGF(LASPIO, INFO, "Adding connection %s, total connections = %zu", added.name().c_str(),
         m_connections.size());
    // The first step needs no input, so a handler can speak first; it also registers the socket
    // with the waiter.
    trigger(added);
}

void SocketEventLoop::removeConnection(Connection& connection) {
    // Out of the map first, so that trigger() ignores what the handlers' destructors ask for. The
    // connection lives on in the extracted node until this function returns, or in m_leaving while
    // its own step runs.
    auto removed = m_connections.extract(&connection);
    if (!removed)
        return;
    LOGF(LASPIO, INFO, "Removing connection %s", connection.name().c_str());
    m_waiter.remove(connection.stream().socket());
    if (!connection.stream().isWriteBufferEmpty())
        LOGF(LASPIO, WARNING,
             "Connection %s is being removed but there is data in the write buffer (%d)",
             connection.name().c_str(), connection.stream().isWriteClosed());
    // Nulled and not erased, since stepTriggered() may be walking the list by index.
    std::ranges::replace(m_triggered, &connection, nullptr);
    std::ranges::replace(m_stepped, &connection, nullptr);
    if (&connection == m_current)
        m_leaving = std::move(removed.mapped());
}

void SocketEventLoop::removeAllConnections() {
    // When a handler's step calls this, the empty list also ends the round in stepTriggered().
    m_triggered.clear();
    m_stepped.clear();
    while (!m_connections.empty())
        removeConnection(*m_connections.begin()->first);
}

void SocketEventLoop::trigger(Connection& connection) {
    if (connection.m_eventLoop != this) {
        LOGF(LASPIO, WARNING,
             "Trigger request ignored: connection %s does not belong to this event loop.",
             connection.name().c_str());
        return;
    }
    // The destructor of a handler may ask for a step when the connection has been removed.
    if (connection.m_isTriggered || !m_connections.contains(&connection))
        return;
    connection.m_isTriggered = true;
    m_triggered.push_back(&connection);
}

void SocketEventLoop::run() {
    m_isRunning = true;
    LOG(LASPIO, INFO) << "SocketEventLoop started.";
    m_isStopped = false;
    while (!m_isStopped) {
        serveSockets();
        // The second time is for what the first has caused, so that the next wait needn't return
        // at once.
        for (int i = 0; i < 2; ++i) {
            runLogged("runnable context", [this] { m_context.processEvents(); });
            stepTriggered();
        }
    }
    removeAllConnections();
    LOG(LASPIO, INFO) << "SocketEventLoop ended.";
    m_isRunning = false;
}

void SocketEventLoop::stop() {
    // Set before the wait is ended, or the loop could wake, see no stop and wait again.
    m_isStopped = true;
    m_waiter.interrupt();
}

// Gives 0 when steps are pending, -1 when no delayed event exists, and otherwise the time until
// the next one, from 1 ms to 30 minutes: 0 becomes 1, 250 stays, two hours become 1800000.
int SocketEventLoop::waitingTime() const {
    constexpr int longest = 30 * 60 * 1000;
    if (!m_triggered.empty()) {
        LOGF(LASPIO, DBG2, "Not waiting since there are %zu steps to process", m_triggered.size());
        return 0;
    }
    const int untilNext = m_context.msUntilNextDelayed();
    if (untilNext < 0 || untilNext >= longest) {
        LOGF(LASPIO, DBG2, "Waiting 30 minutes since we have no other events coming soon.");
        // Rather until something happens: a limit means looking at the clock again and again.
        return untilNext < 0 ? -1 : longest;
    }
    const int time = std::max(untilNext, 1);
    LOGF(LASPIO, DBG2, "Waiting %d in order to catch next RunnableContext delayed event", time);
    return time;
}

void SocketEventLoop::serveSockets() {
    if (!m_waiter.wait(m_ready, {std::chrono::milliseconds(waitingTime())}))
        return;
    LOGF(LASPIO, DBG2, "waiter returned with work to do");
    // Connections are only queued for a step here, so none is destroyed while later results may
    // still point to it.
    while (m_ready.next()) {
        Connection& connection = *static_cast<Connection*>(m_ready.context());
        if (m_ready.isReadable()) {
            LOGF(LASPIO, DBG3, "reading on connection %s", connection.name().c_str());
            connection.stream().fillReadBuffer();
        }
        if (m_ready.isWritable()) {
            LOGF(LASPIO, DBG3, "writing on connection %s", connection.name().c_str());
            connection.onWritable();
        }
        trigger(connection);
    }
}

void SocketEventLoop::stepTriggered() {
    m_stepped.clear();
    std::swap(m_stepped, m_triggered);
    // All marks are cleared before the first step, so a connection that is triggered while it
    // still waits in this list is queued again for the next round.
    for (Connection* connection : m_stepped) {
        if (connection)
            connection->m_isTriggered = false;
    }
    // A step may remove any of them.
    for (size_t i = 0; i < m_stepped.size(); ++i) {
        if (m_stepped[i])
            step(*m_stepped[i]);
    }
}

void SocketEventLoop::step(Connection& connection) {
    const char* const place = "connection or protocol handler";
    LOGF(LASPIO, DBG3, "iterating on connection %s", connection.name().c_str());
    Stream& stream = connection.stream();
    if (!connection.isFinishing()) {
        // This remains when the step throws, and the connection is closed.
        StepStatus status = StepStatus::Close;
        m_current = &connection;
        runLogged(place, [&] { status = connection.step(); });
        m_current = nullptr;
        // The connection was removed during its own step and is destroyed on return, so nothing
        // below may touch it.
        if (const auto removed = std::move(m_leaving))
            return;
        if (stream.isReadClosed() || status == StepStatus::Close)
            connection.finish();
    }

    // While the waiter looks for room in the socket there is none.
    if (!stream.isWriteBufferEmpty() && !(connection.m_interest & CMassSocketWaiter::Write)) {
        connection.onWritable();
        if (stream.isWriteBufferEmpty())
            trigger(connection);
    }
    if (connection.isFinishing() && (stream.isWriteClosed() || stream.isWriteBufferEmpty())) {
        removeConnection(connection);
        return;
    }
    // Without the waiter the connection would hear nothing more from its socket. Input left in the
    // buffer needs a trigger, as it has already left the socket.
    if (!runLogged(place, [&] { updateInterest(connection); }))
        removeConnection(connection);
    else if (connection.m_interest & CMassSocketWaiter::Read && !stream.isReadBufferEmpty())
        trigger(connection);
}

void SocketEventLoop::updateInterest(Connection& connection) {
    Stream& stream = connection.stream();
    // What can't be sent any more never makes room again, and only reading finds the end.
    const bool isFull =
        !stream.isWriteClosed() && stream.writeBufferSize() >= Connection::maximumWriteBuffer;
    const bool wantsRead = !connection.isFinishing() && !isFull;
    // With the quota used up, a writable socket would wake the loop again and again for nothing;
    // the step after the refill asks for Write again.
    const bool wantsWrite = !stream.isWriteClosed() && !stream.isWriteBufferEmpty() &&
                            !connection.isWriteQuotaExhausted();
    const int interest =
        (wantsRead ? CMassSocketWaiter::Read : 0) | (wantsWrite ? CMassSocketWaiter::Write : 0);
    const int previous = std::exchange(connection.m_interest, interest);
    if (interest == previous)
        return;
    if (isFull && previous & CMassSocketWaiter::Read)
        LOGF(LASPIO, DBG3, "write buffer is above sane max [%zu] for connection %s -- removing",
             Connection::maximumWriteBuffer, connection.name().c_str());
    m_waiter.setEvents(stream.socket(), interest);
    m_waiter.setContext(stream.socket(), &connection);
}

}  // namespace laspio
