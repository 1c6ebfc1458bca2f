#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "ipc/message_stream.h"
#include "log/share.h"
#include "runtime/context.h"
#include "runtime/signals.h"
#include "runtime/thread.h"

namespace ipc {

// Tells what comes over a message stream.
//
//     stream.eventReceived.connect(&m_slots, [this](const std::string& message) { ... });
//     stream.eventReceiveEnd.connect(&m_slots, [this] { ... });
//     stream.ready();
//
// With a context the signals come on its thread, and any thread may send a request. Without one
// they come on the stream's own thread, where a slow slot makes the peer wait. That thread sleeps
// until something comes. Don't destroy the stream on it.
class MessageDeliveryStream {
public:
    using Test = std::function<bool(const std::string& message)>;

    // What the stream's thread logs counts as the share of `log`. `tag` names the thread.
    explicit MessageDeliveryStream(std::unique_ptr<MessageStream> stream,
                                   ev::ContextInterface* context = nullptr,
                                   tavlo::Share* log = nullptr, std::string_view tag = {});
    ~MessageDeliveryStream();

    signals::signal<std::string> eventReceived;
    // Once, when the peer sends no more or the connection has ended.
    signals::signal<> eventReceiveEnd;

    // Begins to tell. What arrives earlier waits.
    void ready();
    // Whether the peer sends no more, or the stream is closed.
    bool hasEnded() const { return m_isOver || m_isEndTold; }

    bool write(std::string_view message, host::Wait wait) {
        return m_stream->writeMessage(message, wait);
    }
    // Only with a context. Writes and waits until a message comes that is the answer, which isn't
    // told. False when none comes in time. The calling thread reads the connection itself, so it
    // may be the context's, and no other has to wake up. Throws StreamError when the connection
    // ends.
    bool request(std::string_view message, host::Wait wait, const Test& isAnswer);

    // As those of MessageStream.
    void closeForRead() { m_stream->closeForRead(); }
    void closeForWrite() { m_stream->closeForWrite(); }
    void close();
    PeerIdentity peerIdentity() { return m_stream->peerIdentity(); }

private:
    void readMessages();
    // These are for the thread that has m_reading.
    std::optional<std::string> read(host::Wait wait);
    void tell(std::string message);
    void tellRest();

    void tellEnd();
    template <class Emission>
    void deliver(const char* signal, Emission emission);

    tavlo::Share* const m_log;
    const std::string m_threadName;
    std::unique_ptr<MessageStream> m_stream;
    const std::unique_ptr<CallDelegator> m_delegator;  // none without a context

    std::timed_mutex m_reading;
    std::atomic<bool> m_isOver = false;  // nothing can come any more
    std::atomic<bool> m_isEndTold = false;
    std::once_flag m_isReady;
    CThread m_thread;
};

}  // namespace ipc
