/*
 * Steps a connection's handlers in turn and sends its output within a byte quota. The event loop
 * calls step(), onWritable() and finish(). The timers made here refill the quota or close the
 * stream, and both lead to another step on the loop.
 */
#include "laspio/connection.h"

#include <limits>
#include <sstream>

#include "laspio/socket_event_loop.h"
#include "log/log.h"

namespace laspio {

Connection::Connection(std::unique_ptr<Stream> stream) : m_stream(std::move(stream)) {
    setName({});
}

void Connection::setName(const std::string& name) {
    std::ostringstream text;
    text << '[' << this << (name.empty() ? "" : ":") << name << ']';
    // The text has at least its brackets, so an empty previous name means the first call, from the
    // constructor.
    const std::string previous = std::exchange(m_name, text.str());
    if (previous.empty())
        LOG(LASPIO, INFO) << "New connection is named " << m_name;
    else if (previous != m_name)
        LOG(LASPIO, INFO) << "Connection " << previous << " is now renamed " << m_name;
}

void Connection::addProtocolHandler(std::unique_ptr<ProtocolHandler> handler) {
    handler->m_connection = this;
    m_handlers.push_back(std::move(handler));
}

void Connection::trigger() {
    if (m_eventLoop)
        m_eventLoop->trigger(*this);
}

StepStatus Connection::step() {
    while (!m_handlers.empty()) {
        const StepStatus status = m_handlers.front()->step(*m_stream);
        if (status != StepStatus::Finished)
            return status;
        // The next handler is stepped in the same call, so it needn't wait for new input to get
        // its start.
        m_handlers.pop_front();
    }
    return StepStatus::Close;
}

void Connection::onWritable() {
    if (!m_bandwidth.isEnabled()) {
        m_stream->flushWriteBuffer(std::numeric_limits<uint64_t>::max());
        return;
    }
    const uint64_t quota = m_bandwidth.remaining();
    LOGF(LASPIO, DBG3, "Bandwidth tracker allows %lu bytes to be written from the quota.", quota);
    if (quota == 0)
        return;
    const int64_t written = m_stream->flushWriteBuffer(quota);
    if (written == 0)
        return;
    m_bandwidth.consume(uint64_t(written));
    if (!m_quotaTimer) {
        // Made only now, since a timer needs the loop.
        m_quotaTimer = createTimer();
        m_quotaTimer->setName("BWQuota-" + m_name);
        m_quotaTimer->setSingleShot(true);
        // The timer's own slot merely queues a step, so the quota is full again before that step
        // looks at it.
        m_quotaTimer->eventFired.connect(&m_slots, [this] { m_bandwidth.refill(); });
    }
    m_quotaTimer->start();
}

void Connection::finish() {
    constexpr int lingerMs = 10'000;
    // Once this timer exists, isFinishing() is true and the loop steps no handler of this
    // connection.
    m_finishTimer = m_eventLoop->runnableContext().createTimer();
    m_finishTimer->setName("Finish Connection " + m_name);
    m_finishTimer->setSingleShot(true);
    m_finishTimer->eventFired.connect(&m_slots, [this] { onDrainTimeout(); });
    m_finishTimer->restart(lingerMs);
}

void Connection::onDrainTimeout() {
    LOG(LASPIO, INFO) << "Connection " << m_name
                      << " failed to drain write buffer before closing stream";
    m_stream->close();
    // Closing the stream doesn't remove the connection; that is left to the loop's next step.
    trigger();
}

}  // namespace laspio
