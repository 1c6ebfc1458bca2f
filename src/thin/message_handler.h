#pragma once

#include <memory>
#include <string>

#include "laspio/protocol_handler.h"
#include "thin/message.h"

// Turns the bytes of a connection into thin messages and back. A session's handler derives from it
// and ties both ends to its ThinProtocol:
//
//     messageDeframed.connect(&m_slots, [this](const ThinProtocolMessage& message) {
//         m_session->processMessage(message);
//     });
//     m_session->sendRequested.connect(&m_slots,
//                                      [this](const auto& message) { writeMessage(message); });
//
// Bytes that can't be a message close the connection, after the messages in front of them have
// been delivered.
class ThinMessageProtocolHandler : public laspio::ProtocolHandler {
public:
    using ProtocolHandler::ProtocolHandler;

    signals::signal<ThinProtocolMessage> messageDeframed;

    void writeMessage(const std::shared_ptr<const ThinProtocolMessage>& message);

    laspio::StepStatus process(laspio::Stream& stream) override;

private:
    std::string m_received;  // the beginning of a message
};
