#include "dato/io/transport_server_ipc.h"

#include <atomic>
#include <stdexcept>
#include <utility>

#include "log/log.h"
#include "runtime/clocks.h"

using dato::io::Message;

TransportServerIPC::TransportServerIPC(ev::ContextInterface& context)
    : m_context(context),
      m_delegator(context.createCallDelegator()),
      m_forward(*m_delegator, [this](std::unique_ptr<Message> message) { handle(*message); }) {}

void TransportServerIPC::listen(const std::string& endpoint, const FilePerms& perms) {
    m_server.listen(endpoint, perms, [this](std::unique_ptr<ipc::MessageStream> stream) {
        addStream(std::move(stream));
    });
}

void TransportServerIPC::addStream(std::unique_ptr<ipc::MessageStream> accepted) {
    try {
        eventVerifyStream.emit(accepted.get());
    } catch (const std::exception& error) {
        LOG(DATO, DBG3) << "TransportServerIPC -- exception while verifying stream -- "
                        << error.what();
        return;
    }

    static std::atomic<int> lastNumber = 0;
    const int number = ++lastNumber;
    const std::string address = std::to_string(number);
    const auto stream = std::make_shared<ipc::MessageDeliveryStream>(std::move(accepted));

    stream->eventReceived.connect(
        &m_slots, [this, number](const std::string& text) { onReceived(number, text); });
    stream->eventReceiveEnd.connect(&m_slots,
                                    [this, number] { eventClientDisconnected.emit(number); });
    stream->eventReceiveEnd.connect(
        &m_slots, [this, address] { remove(address); }, *m_delegator);

    const std::lock_guard lock(m_mutex);
    m_clients.emplace(address, stream);
    stream->ready();
}

// On the client's own thread, so that the time of arrival is true also when the context is busy.
void TransportServerIPC::onReceived(int client, const std::string& text) {
    LOG(DATO, DBG3) << "TransportServerIPC -- received [" << dato::io::forLog(text) << "]";
    auto message = dato::io::fromText(text);
    if (!message) {
        LOG(DATO, ERROR) << "TransportServerIPC::addStream::<lambda_1>::operator () -- failed to "
                            "unarchive message from address "
                         << client;
        return;
    }
    message->actor.value().clientId.set(client);
    message->receivedAt = clocks::monotonicMicroseconds();
    m_forward(std::move(message));
}

void TransportServerIPC::remove(const std::string& address) {
    Stream ended;  // destroyed without the lock
    const std::lock_guard lock(m_mutex);
    if (auto client = m_clients.extract(address))
        ended = std::move(client.mapped());
}

void TransportServerIPC::handle(const Message& message) {
    const std::string address = std::to_string(*message.actor->clientId);
    try {
        answer(address, message);
    } catch (const ev::ExitException&) {
        closeClient(address);
        throw;
    } catch (const std::exception& error) {
        LOG(DATO, ERROR) << "TransportServerIPC -- exception while handling received message -- "
                         << error.what();
        closeClient(address);
    } catch (...) {
        LOG(DATO, ERROR)
            << "TransportServerIPC -- unknown exception while handling received message";
        closeClient(address);
    }
}

void TransportServerIPC::answer(const std::string& address, const Message& message) {
    std::unique_ptr<Message> answer;
    Received received{address, message, answer};
    eventMessageReceived.emit(received);
    if (answer)
        sendMessage(address, *answer);
}

void TransportServerIPC::sendMessage(const std::string& address, const Message& message) {
    const std::string text = toText(message);
    LOG(DATO, DBG3) << "TransportServerIPC -- sending [" << dato::io::forLog(text) << "]";
    const Stream stream = find(address);
    if (!stream)
        throw std::runtime_error("could not find a client with address: " + address);
    if (!stream->write(text, 15'000))
        throw std::runtime_error("timed out while sending message to address: " + address);
}

ipc::PeerIdentity TransportServerIPC::peerIdentity(const std::string& address) const {
    const Stream stream = find(address);
    return stream ? stream->peerIdentity() : ipc::PeerIdentity();
}

void TransportServerIPC::closeClient(const std::string& address) {
    if (const Stream stream = find(address))
        stream->close();
}

TransportServerIPC::Stream TransportServerIPC::find(const std::string& address) const {
    const std::lock_guard lock(m_mutex);
    const auto client = m_clients.find(address);
    return client == m_clients.end() ? nullptr : client->second;
}
