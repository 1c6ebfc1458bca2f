#pragma once

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "runtime/clocks.h"
#include "runtime/signals.h"
#include "thin/message.h"
#include "thin/stream_codec.h"
#include "thin/wire_protocol.h"

// One end of a thin session, between the messages of the wire and those who send and receive them.
//
// It packs large messages, answers pings and looks after what both ends know of each other. All
// other messages go to the subscribers of messageReceived, of which one sets the flag. It knows no
// connection: a ThinMessageProtocolHandler carries the messages, and as that one lives on an event
// loop, messages are sent on the loop's thread.
class ThinProtocol {
public:
    ThinProtocol();
    virtual ~ThinProtocol() = default;

    signals::signal<ThinProtocolMessage, bool*> messageReceived;
    // In the order in which they have to arrive.
    signals::signal<std::shared_ptr<const ThinProtocolMessage>> sendRequested;

    // The peer has changed these values of a scope; none: has taken them all back.
    signals::signal<std::vector<ThinEnvironment>, std::string> environmentChanged;
    signals::signal<> environmentUpdated;  // the same without telling what
    // The peer asks for a value, which a slot fills in.
    signals::signal<ThinEnvironment, std::string&> environmentValueNeeded;

    signals::signal<std::string> quitReceived;  // the reason, which may be empty
    signals::signal<std::string, uint8_t, std::string> channelDataReceived;  // name, flag, data
    signals::signal<int64_t> pongReceived;  // milliseconds from here to the peer

    void setCompressionEnabled(bool enabled);

    // Introduces this end. What is sent before is lost, and logged.
    void start();

    void send(const std::shared_ptr<const ThinProtocolMessage>& message);
    void sendMessage(uint32_t type, std::string payload, uint32_t flags = 0, uint32_t extra = 0);
    void sendResponse(uint32_t request, uint32_t code);
    void sendPing();
    // Both directions begin anew, here and at the peer.
    void resetCompression();

    // Notes a value for the peer. With `end` all noted values of the scope are sent.
    virtual void sendEnvironmentValue(ThinEnvironment id, const std::string& value, bool end,
                                      const std::string& scope = {}) = 0;
    void sendEnvironmentEnd(const std::string& scope = {}) {
        sendEnvironmentValue(ENV_RESERVED, {}, true, scope);
    }

    // Whether somebody handled it.
    virtual bool processMessage(const ThinProtocolMessage& message);

    // When the peer is going to quit, on the monotonic clock; 0 when it hasn't said so.
    clocks::Seconds quitDeadline() const { return m_quitDeadline; }

    // A name that the peer has abbreviated to one byte.
    std::string atomString(uint8_t index);

protected:
    using Environment = std::map<std::string, std::map<ThinEnvironment, std::string>>;  // by scope

    bool isStarted() const { return m_isStarted; }
    // For the messages from now on. The peer has to have the same.
    virtual std::unique_ptr<nspw::StreamCodec> makeCodec() const;
    std::optional<std::string> readAtomString(WireProtocolReader& payload);

    std::mutex m_environmentMutex;
    Environment m_environment;  // what the peer has sent

private:
    std::shared_ptr<const ThinProtocolMessage> compress(
        const std::shared_ptr<const ThinProtocolMessage>& message);
    bool processCompressed(WireProtocolReader payload);
    std::optional<std::string> decompress(WireProtocolReader payload);
    void onCompressReset(WireProtocolReader payload);

    void onChannelData(WireProtocolReader payload);
    void onPing(const ThinProtocolMessage& message);
    void onPong(const ThinProtocolMessage& message);
    void onSetAtom(WireProtocolReader payload);
    void onQuitPending(WireProtocolReader payload);
    void onQuit(WireProtocolReader payload);
    void onSetTranslations(WireProtocolReader payload);
    void onNeedEnvironment(WireProtocolReader payload);

    std::atomic<bool> m_isStarted = false;
    clocks::Seconds m_quitDeadline;

    // Held while a message is packed and handed over: the peer unpacks them in this order.
    std::recursive_mutex m_sendMutex;
    bool m_isCompressionEnabled = false;
    std::unique_ptr<nspw::StreamCodec> m_codec;  // none: the peer doesn't want it
    bool m_awaitsNewStream = false;              // the peer's, after a reset of ours

    std::mutex m_atomMutex;
    std::array<std::string, 256> m_atoms;
};
