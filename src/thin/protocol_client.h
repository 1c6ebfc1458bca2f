#pragma once

#include "thin/protocol.h"

// The client's end of a thin session. It exchanges the environment with the peer, takes the
// messages that only a client gets, and refuses requests that nobody handles.
class ThinProtocolClient : public ThinProtocol {
public:
    // Resource name, code, flag, data
    signals::signal<std::string, uint32_t, bool, std::string> resourceResponseReceived;
    signals::signal<std::string> clipboardGetRequested;
    signals::signal<std::string, std::string> clipboardSetRequested;

    // A value that the peer has just told us isn't sent back.
    void sendEnvironmentValue(ThinEnvironment id, const std::string& value, bool end,
                              const std::string& scope = {}) override;

    bool processMessage(const ThinProtocolMessage& message) override;

private:
    void onSetEnvironment(WireProtocolReader payload);
    void onResourceResponse(WireProtocolReader payload);
    void onClipboardGet(WireProtocolReader payload);
    void onClipboardSet(WireProtocolReader payload);

    Environment m_pending;  // under m_environmentMutex
};
