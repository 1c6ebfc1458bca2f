#include "dato/io/transport_client_ipc.h"

#include <stdexcept>
#include <utility>

#include "host/user.h"
#include "ipc/client.h"
#include "log/log.h"

using dato::io::Message;

TransportClientIPC::TransportClientIPC(ev::ContextInterface& context)
    : m_delegator(context.createCallDelegator()), m_forward(*m_delegator, [this](Received message) {
          if (message)
              eventMessageReceived.emit(*message);
          else
              eventDisconnected.emit();
      }) {}

TransportClientIPC::~TransportClientIPC() {
    const std::lock_guard turn(m_turn);
    m_isConnected = false;
    if (m_stream)
        m_stream->close();
}

void TransportClientIPC::connect(const std::string& endpoint) {
    const std::lock_guard turn(m_turn);
    if (m_isConnected)
        throw std::runtime_error("stream is already connected to server [" + endpoint + "]");

    auto stream = ipc::connect(endpoint);
    const std::string server = stream->peerIdentity().uid;
    if (server != host::userId(0) && server != host::userId(geteuid()))
        throw std::runtime_error("server is not trusted [" + endpoint + "]");

    m_reader.wait();  // of the last connection, which has ended
    m_stream = std::move(stream);
    m_isConnected = true;
    try {
        m_reader.start("ipc-mdstr:", [this] { readBetweenRequests(); });
    } catch (const std::exception&) {
        m_isConnected = false;
        throw;
    }
}

std::unique_ptr<Message> TransportClientIPC::sendMessage(const Message& message, host::Wait wait) {
    const host::Waiting waiting(wait);
    const auto turn = host::lockWithin(m_turn, waiting);
    if (!turn || !write(message, waiting.rest()))
        return nullptr;

    Received answer;
    do
        answer = read(waiting.rest(), &message);
    while (!answer && !waiting.over());
    readRest();
    return answer;
}

void TransportClientIPC::postMessage(const Message& message) {
    const host::Waiting waiting({std::chrono::seconds(15)});
    const auto turn = host::lockWithin(m_turn, waiting);
    if (!turn || !write(message, waiting.rest()))
        throw std::runtime_error("timed out sending message to server");
}

bool TransportClientIPC::write(const Message& message, host::Wait wait) {
    if (!m_stream)
        throw std::runtime_error("not connected");
    const std::string text = toText(message);
    LOG(DATO, DBG3) << "TransportClientIPC -- sending [" << dato::io::forLog(text, message.isSecret)
                    << "]";
    try {
        return m_stream->writeMessage(text, wait);
    } catch (const ipc::StreamError&) {
        end();
        throw;
    }
}

// Gives back only the answer to the request and forwards what else comes.
TransportClientIPC::Received TransportClientIPC::read(host::Wait wait, const Message* request) {
    std::optional<std::string> text;
    try {
        text = m_stream->readMessage(wait);
    } catch (const std::exception& error) {
        LOG(UTIL, DBG1) << "MessageDeliveryStream -- end of stream -- " << error.what();
        end();
        throw ipc::StreamError("broken pipe");
    }
    if (!text)
        return nullptr;

    Received message = dato::io::fromText(*text);
    const bool isAnswer = message && message->responseForMsgSeq.isSet();
    const bool isAwaited = isAnswer && request && *message->responseForMsgSeq == *request->msgSeq;
    // Nobody knows any more whether the answer to an earlier request is a secret.
    const bool isSecret = !message || (isAwaited ? request->isSecret : isAnswer);
    LOG(DATO, DBG3) << "TransportClientIPC -- received [" << dato::io::forLog(*text, isSecret)
                    << "]";
    if (isAwaited)
        return message;
    if (!message)
        LOG(DATO, ERROR) << "TransportClientIPC -- failed to unarchive message from server";
    else if (isAnswer)
        LOG(DATO, DBG3) << "TransportClientIPC -- discarding response message that is no longer "
                           "being waited on";
    else
        m_forward(std::move(message));
    return nullptr;
}

// Nothing wakes the reading thread for what has been received already.
void TransportClientIPC::readRest() {
    while (m_stream->hasMessage())
        read({std::chrono::milliseconds(0)}, nullptr);
}

void TransportClientIPC::end() {
    if (!m_isConnected.exchange(false))
        return;
    m_stream->close();
    m_forward(nullptr);
}

void TransportClientIPC::readBetweenRequests() try {
    constexpr std::chrono::milliseconds rest(5);
    while (m_isConnected) {
        m_stream->waitForData();
        if (const std::unique_lock turn{m_turn, std::try_to_lock}) {
            read({std::chrono::milliseconds(0)}, nullptr);
            readRest();
            continue;
        }
        // It was for a waiting thread. More requests often follow, so don't wake for each.
        interruptibleSleep(rest);
    }
} catch (const ipc::StreamError&) {  // and everybody has been told
}
