#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "dato/io/message.h"
#include "ipc/message_delivery_stream.h"
#include "ipc/server.h"
#include "platform/file_perms.h"
#include "runtime/call_delegate.h"
#include "runtime/context.h"
#include "runtime/signals.h"

// The service's side of all its connections to other processes, for messages.
//
// Clients are numbered as they come, and no number comes twice. A client's address is its number
// as text.
class TransportServerIPC {
public:
    struct Received {
        const std::string& address;
        const dato::io::Message& message;            // its actor's clientId is the client's number
        std::unique_ptr<dato::io::Message>& answer;  // what a slot puts here is sent back
    };

    explicit TransportServerIPC(ev::ContextInterface& context);

    // Connect the signals before. Throws as ipc::Server::listen().
    void listen(const std::string& endpoint, const FilePerms& perms);

    // Throws std::runtime_error when the client is gone or takes no message for 15 seconds.
    void sendMessage(const std::string& address, const dato::io::Message& message);

    // The process 0 when there is no such client.
    ipc::PeerIdentity peerIdentity(const std::string& address) const;
    void closeClient(const std::string& address);

    ev::ContextInterface& context() const { return m_context; }

    // On the listening thread. A slot that throws turns the client away.
    signals::signal<ipc::MessageStream*> eventVerifyStream;
    // On the context's thread. A slot that throws ends the connection.
    signals::signal<Received&> eventMessageReceived;
    // With its number, on any thread.
    signals::signal<int> eventClientDisconnected;

private:
    using Stream = std::shared_ptr<ipc::MessageDeliveryStream>;

    void addStream(std::unique_ptr<ipc::MessageStream> stream);
    void onReceived(int client, const std::string& text);
    void remove(const std::string& address);
    void handle(const dato::io::Message& message);
    void answer(const std::string& address, const dato::io::Message& message);
    Stream find(const std::string& address) const;

    ev::ContextInterface& m_context;
    const std::unique_ptr<CallDelegator> m_delegator;

    mutable std::mutex m_mutex;
    std::map<std::string, Stream, std::less<>> m_clients;

    CallDelegate<void(std::unique_ptr<dato::io::Message>)> m_forward;
    signals::has_slots m_slots;
    ipc::Server m_server;
};
