#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "dato/io/message.h"
#include "ipc/message_delivery_stream.h"
#include "runtime/call_delegate.h"
#include "runtime/context.h"
#include "runtime/signals.h"

// A process's connection to the service, for messages.
//
//     TransportClientIPC transport(context);
//     transport.connect(endpoint);
//     dato::rp::Client client(transport);
//
// Its signals come on the context's thread. Any thread may send; an answer goes straight to the
// thread that waits for it, so the context's own thread may wait too.
class TransportClientIPC {
public:
    explicit TransportClientIPC(ev::ContextInterface& context);

    // Only to a server that runs as the system or as the present user: it will be told passwords.
    // Throws std::runtime_error. After the connection has ended it may be called again.
    void connect(const std::string& endpoint);

    // Waits for the answer; null when none comes in time. Requests of several threads take turns.
    // Throws std::runtime_error without a connection and ipc::StreamError when it breaks.
    std::unique_ptr<dato::io::Message> sendMessage(const dato::io::Message& message, int timeout);
    // Throws likewise, and when the server takes no message for 15 seconds.
    void postMessage(const dato::io::Message& message);

    // All but answers.
    signals::signal<const dato::io::Message&> eventMessageReceived;
    signals::signal<> eventDisconnected;

private:
    class AwaitedAnswer;

    void onReceived(const std::string& text);
    void onEnd();

    const std::unique_ptr<CallDelegator> m_delegator;

    std::timed_mutex m_sending;  // held for a whole request
    std::unique_ptr<ipc::MessageDeliveryStream> m_stream;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::atomic<bool> m_isConnected = false;
    std::optional<int> m_awaited;  // number of the request that waits for its answer
    std::unique_ptr<dato::io::Message> m_answer;
    bool m_isOver = false;  // it is there, or won't come

    CallDelegate<void(std::unique_ptr<dato::io::Message>)> m_forward;
    signals::has_slots m_slots;
};
