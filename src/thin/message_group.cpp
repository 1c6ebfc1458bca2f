#include "thin/message_group.h"

ThinProtocolMessageGroupReceiver::ThinProtocolMessageGroupReceiver(ThinProtocol& protocol)
    : m_protocol(protocol) {
    protocol.messageReceived.connect(this, &ThinProtocolMessageGroupReceiver::onMessage);
}

void ThinProtocolMessageGroupReceiver::addSignal(ThinMessageType type, Receive receive) {
    m_signals[type] = std::move(receive);
}

void ThinProtocolMessageGroupReceiver::onMessage(const ThinProtocolMessage& message,
                                                 bool* handled) {
    const auto signal = m_signals.find(message.type);
    if (*handled || signal == m_signals.end())
        return;
    *handled = true;
    signal->second(message);
}
