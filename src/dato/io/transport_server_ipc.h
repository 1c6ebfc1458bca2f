#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "dato/io/instance.h"
#include "dato/io/message.h"
#include "dato/io/sender.h"
#include "ipc/message_stream.h"
#include "ipc/server.h"
#include "platform/file_perms.h"
#include "runtime/call_delegate.h"
#include "runtime/context.h"
#include "runtime/signals.h"

// The service's side of all its connections to other processes, for messages.
//
// Clients are numbered as they come, and no number comes twice. A client's address is its number
// as text.
//
// Any local user may connect. One who opens too many connections, sends faster than he is served or
// doesn't take what he is sent harms only himself, and all of them together leave half of the
// process's descriptors alone.
class TransportServerIPC {
public:
    static constexpr int maxClientsPerUser = 32;
    static constexpr size_t maxClients = 2048;  // the process's own user may have more

    struct Received {
        const std::string& address;
        const dato::io::Message& message;            // its actor's clientId is the client's number
        std::unique_ptr<dato::io::Message>& answer;  // what a slot puts here is sent back
    };

    using Test = std::function<bool(const dato::io::Message&)>;

    // `isSecret` says on any thread whether a message that arrives may hold secrets and so stays
    // out of the log.
    explicit TransportServerIPC(
        ev::ContextInterface& context, Test isSecret = [](auto&) { return false; });
    ~TransportServerIPC();

    // Connect the signals before. Throws as ipc::Server::listen().
    void listen(const std::string& endpoint, const FilePerms& perms);
    // Serves a connection that is there already, as one that the endpoint has accepted.
    void addStream(std::unique_ptr<ipc::MessageStream> stream);

    // Doesn't wait. Throws std::runtime_error when the client is gone, also when that is because it
    // has taken nothing for 15 seconds.
    void sendMessage(const std::string& address, const dato::io::Message& message);

    // The process 0 when there is no such client.
    ipc::PeerIdentity peerIdentity(const std::string& address) const;
    void closeClient(const std::string& address);

    dato::io::Instance& instance() { return m_instance; }
    ev::ContextInterface& context() const { return m_instance.context; }

    // On the thread that adds the connection. A slot that throws turns the client away.
    signals::signal<ipc::MessageStream*> eventVerifyStream;
    // On the context's thread. A slot that throws ends the connection.
    signals::signal<Received&> eventMessageReceived;
    // With its number, on any thread.
    signals::signal<int> eventClientDisconnected;

private:
    class Client;

    void removeEnded();
    void handle(const dato::io::Message& message, size_t cost);
    void answer(const std::string& address, const dato::io::Message& message);
    std::shared_ptr<Client> find(const std::string& address) const;

    dato::io::Instance m_instance;
    const Test m_isSecret;
    const size_t m_maxClients;  // as the descriptors allow
    const std::unique_ptr<CallDelegator> m_delegator;

    mutable std::mutex m_mutex;
    std::map<std::string, std::shared_ptr<Client>> m_clients;
    std::map<std::string, std::shared_ptr<dato::io::Sender>> m_senders;  // by user, for good

    CallDelegate<void(std::unique_ptr<dato::io::Message>, size_t)> m_forward;
    ipc::Server m_server;
};
