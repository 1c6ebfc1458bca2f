/*
 * Exchanges messages with the service over one stream: send() turns a message into text, and text
 * that arrives is turned back either by the filter of a waiting request or by onReceived(). The
 * public methods take m_turn before they touch m_stream, so connecting, requesting and posting
 * exclude one another. onReceived() runs as a slot of the stream and doesn't take the turn.
 */
#include "dato/io/transport_client_ipc.h"

#include <stdexcept>
#include <utility>

#include "dato/io/log_stream.h"
#include "host/user.h"
#include "ipc/client.h"

using dato::io::Message;

namespace {

void logReceived(const std::string& text, bool isSecret) {
    DATO_LOG(Messages, Traffic) << "TransportClientIPC -- received ["
                                << dato::io::forLog(text, isSecret) << "]";
}

}  // namespace

TransportClientIPC::TransportClientIPC(ev::ContextInterface& context) : m_instance(context) {}

TransportClientIPC::~TransportClientIPC() {
    const std::lock_guard turn(m_turn);
}

void TransportClientIPC::connect(const std::string& endpoint, std::chrono::milliseconds timeout,
                                 const Check& check) {
    Stream previous;  // destroyed without the turn, which a slot may want
    const std::lock_guard turn(m_turn);
    if (m_stream && !m_stream->hasEnded())
        throw std::runtime_error("stream is already connected to server [" + endpoint + "]");

    auto stream = ipc::connect(endpoint, timeout);
    // The new stream is checked while it is still local, so a check that throws leaves m_stream as
    // it was.
    const std::string server = stream->peerIdentity().uid;
    if (server != host::userId(0) && server != host::userId(geteuid()))
        throw std::runtime_error("server is not trusted [" + endpoint + "]");
    if (check)
        check(*stream);
    previous = replaceStream(std::move(stream));
}

void TransportClientIPC::setStream(std::unique_ptr<ipc::MessageStream> stream) {
    // Declared before the lock and so destroyed after its release. Unlike connect(), this replaces
    // a live connection too.
    Stream previous;
    const std::lock_guard turn(m_turn);
    previous = replaceStream(std::move(stream));
}

TransportClientIPC::Stream TransportClientIPC::replaceStream(
    std::unique_ptr<ipc::MessageStream> stream) {
    auto next =
        std::make_unique<ipc::MessageDeliveryStream>(std::move(stream), &m_instance.context);
    // Both slots are in place before ready(), so they miss nothing that follows it.
    next->eventReceived.connect(&m_slots, [this](const std::string& text) { onReceived(text); });
    next->eventReceiveEnd.connect(&m_slots, [this] { eventDisconnected.emit(); });
    next->ready();
    return std::exchange(m_stream, std::move(next));
}

std::unique_ptr<Message> TransportClientIPC::sendMessage(const Message& message, host::Wait wait) {
    // One allowance for the turn and the answer together: of 10 seconds, 4 spent queueing leave 6
    // for the request.
    const host::Waiting waiting(wait);
    const auto turn = host::lockWithin(m_turn, waiting);
    if (!turn)
        return nullptr;

    const dato::io::Instance::Wait isBlocked(m_instance, message);
    std::unique_ptr<Message> answer;
    // Claims the text whose responseForMsgSeq is this message's msgSeq: request 7 refuses a late
    // answer to 6.
    const auto isAnswer = [&](const std::string& text) {
        auto received = dato::io::fromText(text);
        if (!received || !received->responseForMsgSeq.isSet() ||
            *received->responseForMsgSeq != *message.msgSeq)
            return false;
        logReceived(text, message.isSecret);
        answer = std::move(received);
        return true;
    };
    // The result isn't needed: without a matching text, answer is still null.
    send(message, [&](const std::string& text) {
        return m_stream->request(text, waiting.rest(), isAnswer);
    });
    return answer;
}

void TransportClientIPC::postMessage(const Message& message) {
    const host::Waiting waiting({std::chrono::seconds(15)});
    const auto turn = host::lockWithin(m_turn, waiting);
    if (!turn || !send(message, [&](const std::string& text) {
            return m_stream->write(text, waiting.rest());
        }))
        throw std::runtime_error("timed out sending message to server");
}

template <class Send>
bool TransportClientIPC::send(const Message& message, Send send) {
    if (!m_stream)
        throw std::runtime_error("not connected");
    const std::string text = toText(message);
    DATO_LOG(Messages, Traffic) << "TransportClientIPC -- sending ["
                                << dato::io::forLog(text, message.isSecret) << "]";
    try {
        return send(text);
    } catch (const ipc::StreamError&) {
        // Other exceptions, as for a message that is too long, leave the stream open for the next
        // one.
        m_stream->close();
        throw;
    }
}

void TransportClientIPC::onReceived(const std::string& text) {
    const auto message = dato::io::fromText(text);
    // Text that can't be decoded is withheld as well, since nothing tells what it holds.
    const bool isAnswer = message && message->responseForMsgSeq.isSet();
    // Nobody knows any more whether the answer to an earlier request is a secret.
    logReceived(text, !message || isAnswer);
    if (!message)
        DATO_LOG(Messages, Error)
            << "TransportClientIPC -- failed to unarchive message from server";
    else if (isAnswer)
        DATO_LOG(Messages, Traffic) << "TransportClientIPC -- discarding response message that is "
                                       "no longer being waited on";
    else
        eventMessageReceived.emit(*message);
}
