#pragma once

#include <boost/algorithm/hex.hpp>
#include <string>
#include <string_view>
#include <utility>

#include "thin/message_handler.h"
#include "thin/protocol_client.h"

// "02 0B 08"
inline std::string toHex(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes) {
        text += text.empty() ? "" : " ";
        boost::algorithm::hex(std::string(1, byte), std::back_inserter(text));
    }
    return text;
}

inline std::string fromHex(std::string text) {
    std::erase(text, ' ');
    return boost::algorithm::unhex(text);
}

// A session without a connection, which keeps the bytes it would send.
class TestSession : public ThinProtocolClient {
public:
    TestSession() {
        sendRequested.connect(&m_slots, [this](const auto& message) {
            m_sent += message->packHeader() + message->payload;
        });
    }

    void startSilently() {
        start();
        m_sent.clear();
    }
    std::string takeSent() { return std::exchange(m_sent, {}); }
    std::string takeSentHex() { return toHex(takeSent()); }

    bool receive(uint32_t type, std::string payload, uint32_t flags = 0) {
        return processMessage({.type = type, .flags = flags, .payload = std::move(payload)});
    }

private:
    std::string m_sent;
    signals::has_slots m_slots;
};

// Carries the messages of a session that somebody else owns.
class TestHandler : public ThinMessageProtocolHandler {
public:
    explicit TestHandler(ThinProtocol& session) : ThinMessageProtocolHandler(60'000) {
        messageDeframed.connect(this, [&session](const ThinProtocolMessage& message) {
            session.processMessage(message);
        });
        session.sendRequested.connect(this, &ThinMessageProtocolHandler::writeMessage);
    }
};
