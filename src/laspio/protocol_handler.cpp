/*
 * Takes a handler through its turn: a step checks the read timeout, sends early output, then calls
 * onStart() once and process(). finish() and closeConnection() only leave a status for the next
 * step to return, and trigger() asks the loop for that step. Most calls work without a connection
 * or loop, but createTimer() needs both.
 */
#include "laspio/protocol_handler.h"

#include <algorithm>
#include <limits>

#include "laspio/connection.h"
#include "log/log.h"
#include "runtime/clocks.h"

namespace laspio {

void ProtocolHandler::queueOutput(const SharedString& bytes) {
    // Before its turn the bytes are held back, or they would land among those of the handler
    // before it.
    if (m_needsStart)
        m_earlyOutput += *bytes;
    else
        m_connection->stream().writeShared(bytes);
    trigger();
}

void ProtocolHandler::queueOutput(std::string_view bytes) {
    if (m_needsStart)
        m_earlyOutput += bytes;
    else
        m_connection->stream().writeString(bytes);
    trigger();
}

void ProtocolHandler::finish() {
    LOG(LASPIO, DBG1) << "Marking protocol handler"
                      << (m_connection ? " for connection " + m_connection->name() : "")
                      << " as finished.";
    m_status = StepStatus::Finished;
    trigger();
}

void ProtocolHandler::closeConnection() {
    LOG(LASPIO, DBG1) << "Marking "
                      << (m_connection ? "connection " + m_connection->name() : "NULL connection")
                      << " as finished.";
    m_status = StepStatus::Close;
    trigger();
}

void ProtocolHandler::trigger() {
    if (m_connection)
        m_connection->trigger();
}

SocketEventLoop* ProtocolHandler::eventLoop() const {
    return m_connection ? m_connection->eventLoop() : nullptr;
}

std::unique_ptr<SELTimer> ProtocolHandler::createTimer() {
    return m_connection->createTimer();
}

void ProtocolHandler::setStreamReadTimeout(int64_t milliseconds) {
    if (m_connection)
        LOG(LASPIO, DBG1) << "Setting the stream read timeout for connection "
                          << m_connection->name() << " to " << milliseconds;
    else
        LOG(LASPIO, DBG1) << "Setting the stream timeout to " << milliseconds;
    m_timeoutMs = milliseconds;
    if (eventLoop())
        restartReadTimer(milliseconds);
}

void ProtocolHandler::restartReadTimer(int64_t milliseconds) {
    if (!m_readTimer) {
        m_readTimer = createTimer();
        m_readTimer->setName("StreamReadTimeout-" + m_connection->name());
        m_readTimer->setSingleShot(true);
        // Only a note: the timer also triggers a step, where isTimedOut() compares with the
        // stream's last activity.
        m_readTimer->eventFired.connect(&m_slots, [this] { m_isTimeoutDue = true; });
    }
    // When the time is longer than a timer can wait, the next check comes early and starts it
    // again.
    constexpr int64_t longest = std::numeric_limits<int>::max();
    m_readTimer->restart(int(std::clamp<int64_t>(milliseconds, 0, longest)));
}

StepStatus ProtocolHandler::step(Stream& stream) {
    if (isTimedOut(stream)) {
        LOG(LASPIO, NOTICE) << "Timeout reached for handler, closing connection "
                            << m_connection->name() << ".";
        onTimeout();
        stream.close();
        return StepStatus::Close;
    }
    stream.writeString(std::exchange(m_earlyOutput, {}));
    // A handler that was finished before its turn still sends its early output, but gets neither
    // onStart() nor process().
    if (m_status != StepStatus::Running)
        return m_status;
    // Cleared before the call, so that what onStart() queues goes straight to the stream.
    if (std::exchange(m_needsStart, false))
        onStart(stream);
    return process(stream);
}

bool ProtocolHandler::isTimedOut(const Stream& stream) {
    // A timeout set before there was a loop is only stored; the first step starts its timer.
    if (!m_readTimer)
        setStreamReadTimeout(m_timeoutMs);
    if (!std::exchange(m_isTimeoutDue, false))
        return false;
    const int64_t silence = clocks::monotonicMilliseconds() - stream.lastActivityMs();
    if (silence >= m_timeoutMs)
        return true;
    // Activity doesn't restart the timer, so it may fire too early and then waits for the rest:
    // with 30000 ms allowed and 12000 ms of silence, another 18000.
    restartReadTimer(m_timeoutMs - silence);
    return false;
}

}  // namespace laspio
