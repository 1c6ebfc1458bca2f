#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "text/hex.h"
#include "text/strings.h"
#include "thin/message_handler.h"
#include "thin/protocol_client.h"

// "02 0B 08"
inline std::string spacedHex(std::string_view bytes) {
    std::string text;
    for (const char& byte : bytes)
        text += (text.empty() ? "" : " ") + toUpper(toHex({&byte, 1}));
    return text;
}

inline std::string fromSpacedHex(std::string text) {
    std::erase(text, ' ');
    return fromHex(text).value();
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
    std::string takeSentHex() { return spacedHex(takeSent()); }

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
        messageDeframed.connect(&m_slots, [&session](const ThinProtocolMessage& message) {
            session.processMessage(message);
        });
        session.sendRequested.connect(&m_slots,
                                      [this](const auto& message) { writeMessage(message); });
    }

private:
    signals::has_slots m_slots;
};
