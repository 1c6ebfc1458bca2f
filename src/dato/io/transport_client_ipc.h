#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "dato/io/instance.h"
#include "dato/io/message.h"
#include "ipc/message_delivery_stream.h"
#include "runtime/context.h"
#include "runtime/signals.h"

// A process's connection to the service, for messages.
//
//     TransportClientIPC transport(context);
//     transport.connect(endpoint);
//     dato::rp::Client client(transport);
//
// Its signals come on the context's thread. Any thread may send, and the context's own may wait for
// an answer too.
class TransportClientIPC {
public:
    using Check = std::function<void(ipc::MessageStream&)>;

    explicit TransportClientIPC(ev::ContextInterface& context);
    ~TransportClientIPC();

    // Only to a server that runs as the system or as the present user: it will be told passwords.
    // `check` may ask for more, and throws when it isn't satisfied. Waits so long for a busy
    // server. Throws std::runtime_error. After the connection has ended it may be called again.
    void connect(const std::string& endpoint,
                 std::chrono::milliseconds timeout = std::chrono::seconds(2),
                 const Check& check = {});
    // Takes a connection that is there already, in place of an earlier one. Who the server is, the
    // caller knows.
    void setStream(std::unique_ptr<ipc::MessageStream> stream);

    // Waits for the answer; null when none comes in time. Requests of several threads take turns.
    // Throws std::runtime_error without a connection and ipc::StreamError when it breaks.
    std::unique_ptr<dato::io::Message> sendMessage(const dato::io::Message& message,
                                                   host::Wait wait);
    // Throws likewise, and when the server takes no message for 15 seconds.
    void postMessage(const dato::io::Message& message);

    dato::io::Instance& instance() { return m_instance; }

    // All but answers.
    signals::signal<const dato::io::Message&> eventMessageReceived;
    signals::signal<> eventDisconnected;

private:
    using Stream = std::unique_ptr<ipc::MessageDeliveryStream>;

    // These are for the thread that has the turn.
    Stream replaceStream(std::unique_ptr<ipc::MessageStream> stream);
    template <class Send>
    bool send(const dato::io::Message& message, Send send);

    void onReceived(const std::string& text);

    dato::io::Instance m_instance;
    std::timed_mutex m_turn;  // to use the connection
    Stream m_stream;          // none before the first connection
    signals::has_slots m_slots;
};
