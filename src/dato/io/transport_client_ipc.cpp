#include "dato/io/transport_client_ipc.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "host/user.h"
#include "host/wait.h"
#include "ipc/client.h"
#include "log/log.h"

using dato::io::Message;

// Tells the reading thread which answer is wanted.
class TransportClientIPC::AwaitedAnswer {
public:
    AwaitedAnswer(TransportClientIPC& transport, int number) : m_transport(transport) {
        const std::lock_guard lock(m_transport.m_mutex);
        m_transport.m_awaited = number;
        m_transport.m_isOver = !m_transport.m_isConnected;
    }
    ~AwaitedAnswer() {
        const std::lock_guard lock(m_transport.m_mutex);
        m_transport.m_awaited.reset();
        m_transport.m_answer.reset();
    }

private:
    TransportClientIPC& m_transport;
};

TransportClientIPC::TransportClientIPC(ev::ContextInterface& context)
    : m_delegator(context.createCallDelegator()),
      m_forward(*m_delegator,
                [this](std::unique_ptr<Message> message) { eventMessageReceived.emit(*message); }) {
}

void TransportClientIPC::connect(const std::string& endpoint) {
    const std::lock_guard sending(m_sending);
    if (m_isConnected)
        throw std::runtime_error("stream is already connected to server [" + endpoint + "]");

    auto stream = ipc::connect(endpoint);
    const std::string server = stream->peerIdentity().uid;
    if (server != host::userId(0) && server != host::userId(geteuid()))
        throw std::runtime_error("server is not trusted [" + endpoint + "]");

    m_stream = std::make_unique<ipc::MessageDeliveryStream>(std::move(stream));
    m_isConnected = true;
    m_stream->eventReceived.connect(&m_slots, [this](const auto& text) { onReceived(text); });
    m_stream->eventReceiveEnd.connect(&m_slots, [this] { onEnd(); });
    m_stream->eventReceiveEnd.connect(
        &m_slots, [this] { eventDisconnected.emit(); }, *m_delegator);
    m_stream->ready();
}

std::unique_ptr<Message> TransportClientIPC::sendMessage(const Message& message, int timeout) {
    const host::Waiting time({std::chrono::milliseconds(std::max(timeout, 0))});
    const std::string text = toText(message);
    LOG(DATO, DBG3) << "TransportClientIPC -- sending [" << dato::io::forLog(text) << "]";

    const auto sending = host::lockWithin(m_sending, time);
    if (!sending)
        return nullptr;
    if (!m_stream)
        throw std::runtime_error("not connected");

    const AwaitedAnswer awaited(*this, *message.msgSeq);
    if (!m_stream->write(text, int(time.rest().limit.count())))
        return nullptr;

    std::unique_lock lock(m_mutex);
    host::waitFor(m_changed, lock, time, [this] { return m_isOver; });
    if (!m_isConnected)
        throw ipc::StreamError("broken pipe");
    return std::move(m_answer);
}

void TransportClientIPC::postMessage(const Message& message) {
    const std::string text = toText(message);
    LOG(DATO, DBG3) << "TransportClientIPC -- sending [" << dato::io::forLog(text) << "]";

    const std::lock_guard sending(m_sending);
    if (!m_stream)
        throw std::runtime_error("not connected");
    if (!m_stream->write(text, 15'000))
        throw std::runtime_error("timed out sending message to server");
}

void TransportClientIPC::onReceived(const std::string& text) {
    LOG(DATO, DBG3) << "TransportClientIPC -- received [" << dato::io::forLog(text) << "]";
    auto message = dato::io::fromText(text);
    if (!message)
        throw std::runtime_error("failed to unarchive message from server");
    if (!message->responseForMsgSeq.isSet()) {
        m_forward(std::move(message));
        return;
    }

    {
        const std::lock_guard lock(m_mutex);
        if (m_awaited != *message->responseForMsgSeq) {
            LOG(DATO, DBG3) << "TransportClientIPC -- discarding response message that is no "
                               "longer being waited on";
            return;
        }
        m_answer = std::move(message);
        m_isOver = true;
    }
    m_changed.notify_one();
}

void TransportClientIPC::onEnd() {
    {
        const std::lock_guard lock(m_mutex);
        m_isConnected = false;
        m_isOver = true;
    }
    m_changed.notify_one();
}
