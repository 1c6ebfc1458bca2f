#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "dato/io/message.h"
#include "ipc/message_stream.h"
#include "runtime/call_delegate.h"
#include "runtime/context.h"
#include "runtime/signals.h"
#include "runtime/thread.h"

// A process's connection to the service, for messages.
//
//     TransportClientIPC transport(context);
//     transport.connect(endpoint);
//     dato::rp::Client client(transport);
//
// Its signals come on the context's thread. Any thread may send. Whoever waits for an answer reads
// the connection itself, so the context's own thread may wait too; at other times a thread does
// that sleeps until something comes.
class TransportClientIPC {
public:
    explicit TransportClientIPC(ev::ContextInterface& context);
    ~TransportClientIPC();

    // Only to a server that runs as the system or as the present user: it will be told passwords.
    // Throws std::runtime_error. After the connection has ended it may be called again.
    void connect(const std::string& endpoint);

    // Waits for the answer; null when none comes in time. Requests of several threads take turns.
    // Throws std::runtime_error without a connection and ipc::StreamError when it breaks.
    std::unique_ptr<dato::io::Message> sendMessage(const dato::io::Message& message,
                                                   host::Wait wait);
    // Throws likewise, and when the server takes no message for 15 seconds.
    void postMessage(const dato::io::Message& message);

    // All but answers.
    signals::signal<const dato::io::Message&> eventMessageReceived;
    signals::signal<> eventDisconnected;

private:
    using Received = std::unique_ptr<dato::io::Message>;

    // All these are for the thread that has the turn.
    bool write(const dato::io::Message& message, host::Wait wait);
    Received read(host::Wait wait, const dato::io::Message* request);
    void readRest();
    void end();

    void readBetweenRequests();

    const std::unique_ptr<CallDelegator> m_delegator;
    CallDelegate<void(Received)> m_forward;  // null: the connection has ended

    std::timed_mutex m_turn;  // to use the connection
    std::unique_ptr<ipc::MessageStream> m_stream;
    std::atomic<bool> m_isConnected = false;
    CThread m_reader;
};
