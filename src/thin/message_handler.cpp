/*
 * Turns queued messages into bytes and received bytes into messages. Incoming data gathers in
 * m_received until deframe() finds whole messages, which are emitted in order; an unfinished rest
 * waits for the next call.
 */
#include "thin/message_handler.h"

#include "log/log.h"

void ThinMessageProtocolHandler::writeMessage(
    const std::shared_ptr<const ThinProtocolMessage>& message) {
    LOG(THIN, DBG3) << "Writing thin protocol message of type " << message->typeName()
                    << " to the wire";
    // The header has to be queued first, as the reader learns the payload's size from it.
    queueOutput(message->packHeader());
    queueOutput(laspio::SharedString(message, &message->payload));
}

laspio::StepStatus ThinMessageProtocolHandler::process(laspio::Stream& stream) {
    if (stream.isReadBufferEmpty())
        return laspio::StepStatus::Running;
    // Copied before consume(), which gives the stream's bytes up.
    m_received += stream.readData();
    stream.consume(stream.readData().size());

    std::string_view rest = m_received;
    ThinProtocolMessage message;
    Deframed result;
    // Each complete message moves rest past itself, so one read may deliver several.
    while ((result = deframe(rest, message)) == Deframed::Complete) {
        LOG(THIN, DBG3) << "Deserialized thin protocol message of type " << message.typeName()
                        << " off the wire";
        messageDeframed.emit(message);
    }
    if (result == Deframed::Malformed) {
        LOG(THIN, ERROR) << "Malformed thin protocol frame, closing connection";
        return laspio::StepStatus::Close;
    }
    // Frees the room of a large message. One that is still growing isn't copied each time.
    if (rest.size() < m_received.size())
        m_received = std::string(rest);
    return laspio::StepStatus::Running;
}
