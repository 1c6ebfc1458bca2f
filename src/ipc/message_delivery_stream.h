#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "ipc/message_stream.h"
#include "runtime/context.h"
#include "runtime/signals.h"
#include "runtime/thread.h"

namespace ipc {

// Reads a message stream on a thread of its own and emits what comes.
//
//     stream.eventReceived.connect(this, &Client::onMessage);
//     stream.eventReceiveEnd.connect(this, &Client::onEnd);
//     stream.ready();
//
// With a context the signals are emitted on its thread, else on the reading one. Don't destroy it
// there: the destructor waits for that thread.
//
// A thread that has sent a request and waits for what a slot brings gets it soonest when it looks
// with host::comesAtOnce() before it sleeps.
class MessageDeliveryStream {
public:
    // `tag` names the thread in the log.
    explicit MessageDeliveryStream(std::unique_ptr<MessageStream> stream,
                                   ev::ContextInterface* context = nullptr,
                                   std::string_view tag = {});
    ~MessageDeliveryStream();

    signals::signal<std::string> eventReceived;
    // Once, when the peer sends no more or the connection ends, whoever ended it.
    signals::signal<> eventReceiveEnd;

    // Begins to read. What arrives earlier waits.
    void ready();

    // As MessageStream::writeMessage(), from any thread.
    bool write(std::string_view message, int timeout) {
        return m_stream->writeMessage(message, timeout);
    }

    void closeForRead() { m_stream->closeForRead(); }
    void closeForWrite() { m_stream->closeForWrite(); }
    void close() { m_stream->close(); }

    PeerIdentity peerIdentity() { return m_stream->peerIdentity(); }

private:
    void readMessages();
    template <class Emit>
    void deliver(const char* signal, Emit emit);

    const std::unique_ptr<MessageStream> m_stream;
    std::unique_ptr<CallDelegator> m_delegator;  // none without a context
    const std::string m_threadName;
    bool m_started = false;
    CThread m_thread;
};

}  // namespace ipc
