/*
 * Carries a session's messages between its users and its connection. start() announces the
 * environment and begins a compressed stream; after that send() packs what is worth it and emits
 * sendRequested. Incoming messages go through processMessage(), which unpacks them, deals with the
 * control types itself and offers the others to messageReceived. Both directions share m_codec,
 * guarded by m_sendMutex. That mutex is locked again while held, by send() within
 * resetCompression() and by resetCompression() within decompress(), so it has to be recursive.
 */
#include "thin/protocol.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <exception>
#include <limits>

#include "host/clock.h"
#include "log/log.h"
#include "text/escaped_text.h"
#include "thin/stream_zlib.h"
#include "thin/translations.h"

namespace {

// A payload that is no longer goes out as it is.
constexpr size_t longestUncompressed = 100;
// What is packed has to be shorter, with its header.
constexpr size_t decompressionLimit = 5 << 20;
// Added to the payload size as room for the header, which is not packed yet when the size is
// checked. With it, a payload of 5,242,858 bytes may still be compressed, and one more byte may
// not.
constexpr size_t longestHeader = 21;
constexpr size_t longestPayload = std::numeric_limits<uint32_t>::max();

std::string variableInt(uint32_t value) {
    WireProtocolWriter payload;
    payload.writeVariableInt(value);
    return payload.takeBytes();
}

// A payload of 100 bytes stays as it is, one of 101 is packed. A packed message inside another
// would be refused by processCompressed(), and a reset must be readable without the codec it
// replaces.
bool isWorthPacking(const ThinProtocolMessage& message) {
    const size_t size = message.payload.size();
    return size > longestUncompressed && size + longestHeader < decompressionLimit &&
           message.type != thinCompressStream && message.type != thinCompressReset;
}

}  // namespace

ThinProtocol::ThinProtocol() {
    environmentChanged.connect(environmentUpdated);
}

void ThinProtocol::setCompressionEnabled(bool enabled) {
    const std::lock_guard lock(m_sendMutex);
    m_isCompressionEnabled = enabled;
}

void ThinProtocol::start() {
    // The exchange sets the flag and tells its old value in one step, so of two threads calling at
    // once only one goes on.
    if (m_isStarted.exchange(true))
        return;
    {
        const std::lock_guard lock(m_environmentMutex);
        m_environment.clear();
    }
    const int64_t now = clocks::wallSeconds();
    // clocks::utcOffsetSeconds() leaves out summer time, and takes a day off far in the east.
    const int offset = host::utcOffset(std::chrono::seconds(now));
    sendEnvironmentValue(ENV_CLIENT_VERSION, "2.2", false);
    sendEnvironmentValue(ENV_TIME_OFFSET, std::to_string(offset), false);
    sendEnvironmentValue(ENV_CLIENT_TIMESTART, std::to_string(now), false);
    sendEnvironmentEnd();
    // Comes after the environment, which therefore goes out before the new stream begins.
    resetCompression();
}

void ThinProtocol::send(const std::shared_ptr<const ThinProtocolMessage>& message) {
    // A message sent too early is dropped, not kept for later.
    if (!m_isStarted) {
        LOG(NONE, ERROR) << "Sending message when protocol is not started";
        return;
    }
    if (message->payload.size() > longestPayload) {
        LOG(NONE, ERROR) << "Message too large " << message->type << "[" << message->typeName()
                         << "]";
        return;
    }
    // Held over both packing and emitting. Each packed message refers to those before it, so they
    // have to leave in the order in which the codec saw them.
    const std::lock_guard lock(m_sendMutex);
    const bool isPacked = m_isCompressionEnabled && m_codec && isWorthPacking(*message);
    sendRequested.emit(isPacked ? compress(message) : message);
}

std::shared_ptr<const ThinProtocolMessage> ThinProtocol::compress(
    const std::shared_ptr<const ThinProtocolMessage>& message) {
    // The header is packed along with the payload, because the outer message has a type of its own
    // and the peer needs the real one.
    const std::string frame = message->packHeader() + message->payload;
    const auto packed = m_codec->compress(frame);
    // If packing fails, the message still goes out, uncompressed.
    if (!packed) {
        LOG(NONE, WARNING) << "compression failure " << message->type << "[" << message->typeName()
                           << "] " << frame.size();
        return message;
    }
    WireProtocolWriter payload;
    // The unpacked size goes first, where decompress() expects it. The cast loses nothing, since
    // isWorthPacking() keeps the frame under 5 MiB.
    payload.writeVariableInt(uint32_t(frame.size()));
    payload.writeString(*packed);
    return std::make_shared<ThinProtocolMessage>(
        ThinProtocolMessage{.type = thinCompressStream, .payload = payload.takeBytes()});
}

void ThinProtocol::sendMessage(uint32_t type, std::string payload, uint32_t flags, uint32_t extra) {
    send(std::make_shared<ThinProtocolMessage>(
        ThinProtocolMessage{type, flags, extra, std::move(payload)}));
}

void ThinProtocol::sendResponse(uint32_t request, uint32_t code) {
    // The request's number travels in the flags and the code in the payload: request 5 with code
    // 40 gives 04 02 01 05 01 28.
    sendMessage(thinResponse, variableInt(code), request, 1);
}

void ThinProtocol::sendPing() {
    LOG(NONE, DBG1) << "sending PING";
    std::string time(sizeof(int64_t), '\0');
    // The time is written in a fixed byte order, since onPong() reads these same eight bytes back
    // from the peer's answer.
    boost::endian::store_little_s64(reinterpret_cast<unsigned char*>(time.data()),
                                    clocks::wallMilliseconds());
    sendMessage(thinControlPing, std::move(time));
}

std::unique_ptr<nspw::StreamCodec> ThinProtocol::makeCodec() const {
    return std::make_unique<nspw::StreamZlib>();
}

void ThinProtocol::resetCompression() {
    // Covers both the new codec and the message about it. Otherwise another thread could send
    // something packed for the new stream before the peer has heard of the reset.
    const std::lock_guard lock(m_sendMutex);
    m_codec = makeCodec();
    m_awaitsNewStream = true;
    sendMessage(thinCompressReset, variableInt(1));
}

std::string ThinProtocol::atomString(uint8_t index) {
    // The name is copied while the lock is held, as onSetAtom() may replace it at any time.
    const std::lock_guard lock(m_atomMutex);
    return m_atoms[index];
}

std::optional<std::string> ThinProtocol::readAtomString(WireProtocolReader& payload) {
    const auto index = payload.readU8();
    return index ? std::optional(atomString(*index)) : std::nullopt;
}

// Tells whether somebody dealt with the message. Control messages that can't be read count as
// dealt with, so false only comes from a type that no slot of messageReceived has claimed.
bool ThinProtocol::processMessage(const ThinProtocolMessage& message) {
    const WireProtocolReader payload(message.payload);
    switch (message.type) {
        case thinCompressStream:
            return processCompressed(payload);
        case thinCompressReset:
            onCompressReset(payload);
            break;
        case thinChannelData:
            onChannelData(payload);
            break;
        case thinControlPing:
            onPing(message);
            break;
        case thinControlPong:
            onPong(message);
            break;
        case thinControlSetAtom:
            onSetAtom(payload);
            break;
        case thinControlQuitPending:
            onQuitPending(payload);
            break;
        case thinControlQuit:
            onQuit(payload);
            break;
        case thinControlSetTranslations:
            onSetTranslations(payload);
            break;
        case thinControlNeedEnvironment:
            onNeedEnvironment(payload);
            break;
        default: {
            bool handled = false;
            messageReceived.emit(message, &handled);
            return handled;
        }
    }
    return true;
}

bool ThinProtocol::processCompressed(WireProtocolReader payload) {
    const auto frame = decompress(payload);
    if (!frame)
        return true;
    ThinProtocolMessage message;
    std::string_view rest = *frame;
    // The unpacked bytes must be exactly one message. Refusing a packed one inside keeps the call
    // to processMessage() below from going any deeper.
    if (deframe(rest, message) != Deframed::Complete || !rest.empty() ||
        message.type == thinCompressStream) {
        LOG(NONE, WARNING) << "thinCompressStream deserialization failure " << message.type << "["
                           << message.typeName() << "]";
        return true;
    }
    // decompress() has released m_sendMutex by now, so this call doesn't hold it while slots run.
    return processMessage(message);
}

std::optional<std::string> ThinProtocol::decompress(WireProtocolReader payload) {
    const std::lock_guard lock(m_sendMutex);
    if (!m_codec) {
        LOG(NONE, WARNING) << "thinCompressStream no codec failure";
        return std::nullopt;
    }
    const auto size = payload.readVariableInt();
    const auto packed = size ? payload.readString() : std::nullopt;
    // The peer sent some more before it heard of the reset. Another one for each of them would find
    // it in the middle of its new stream, and so on for ever.
    if (m_awaitsNewStream && !(packed && m_codec->isBeginning(*packed))) {
        LOG(NONE, WARNING) << "thinCompressStream from before the reset";
        return std::nullopt;
    }
    m_awaitsNewStream = false;
    // packed is only set if size was read, so *size may be used here. The announced size might be
    // wrong, which is why the limit is also passed to the codec.
    const bool isReadable = packed && *size < decompressionLimit;
    const auto frame = isReadable ? m_codec->decompress(*packed, decompressionLimit) : std::nullopt;
    if (!frame) {
        LOG(NONE, WARNING) << "thinCompressStream " << (isReadable ? "decompression" : "read")
                           << " failure";
        // The next one would refer to what has been lost.
        resetCompression();
    }
    return frame;
}

void ThinProtocol::onCompressReset(WireProtocolReader payload) {
    const auto wanted = payload.readVariableInt();
    if (!wanted)
        return;
    const std::lock_guard lock(m_sendMutex);
    // 1 asks for a new stream. Any other number ends compression: send() then leaves messages as
    // they are, and decompress() refuses packed ones until a new codec is made.
    m_codec = *wanted == 1 ? makeCodec() : nullptr;
    m_awaitsNewStream = false;
}

void ThinProtocol::onChannelData(WireProtocolReader payload) {
    LOG(NONE, DBG2) << "thinChannelData";
    const auto name = readAtomString(payload);
    // Each read depends on the one before, so data is only set if all three fields were there. A
    // flag of 0 raises no event.
    const auto flag = name ? payload.readU8() : std::nullopt;
    const auto data = flag ? payload.readString() : std::nullopt;
    if (data && *flag != 0)
        channelDataReceived.emit(*name, *flag, std::string(*data));
}

void ThinProtocol::onPing(const ThinProtocolMessage& message) {
    LOG(NONE, DBG1) << "received PING";
    // The payload goes back unchanged, as the sender may keep its time in it.
    sendMessage(thinControlPong, message.payload);
}

void ThinProtocol::onPong(const ThinProtocolMessage& message) {
    if (message.payload.size() != sizeof(uint64_t))
        return;
    // The peer may have sent any number: it must not overflow.
    const uint64_t sent = boost::endian::load_little_u64(
        reinterpret_cast<const unsigned char*>(message.payload.data()));
    // Half of the way there and back: sent at 1000 and answered by 1080 gives 40 ms. The
    // subtraction is unsigned so that it wraps around, and a peer's odd number may yield a
    // negative latency.
    const int64_t latency = int64_t(uint64_t(clocks::wallMilliseconds()) - sent) >> 1;
    LOG(NONE, NOTICE) << "received PONG (" << latency << "ms)";
    pongReceived.emit(latency);
}

void ThinProtocol::onSetAtom(WireProtocolReader payload) {
    const auto index = payload.readU8();
    const auto name = index ? payload.readString() : std::nullopt;
    if (!name)
        return;
    const std::lock_guard lock(m_atomMutex);
    m_atoms[*index] = *name;
}

void ThinProtocol::onQuitPending(WireProtocolReader payload) {
    constexpr uint32_t longest = 300;
    // Waits of more than 300 seconds are cut to 300, so 1000 counts as 300. Without a readable
    // number the old deadline stays.
    if (const auto seconds = payload.readVariableInt())
        m_quitDeadline = clocks::monotonicSeconds() + std::min(*seconds, longest);
}

void ThinProtocol::onQuit(WireProtocolReader payload) {
    const auto reason = payload.isAtEnd() ? std::nullopt : payload.readString();
    // A slot that throws a standard exception must not break off the processing of messages, so it
    // ends here with a log line.
    try {
        quitReceived.emit(std::string(reason.value_or("")));
    } catch (const std::exception&) {
        LOG(NONE, ERROR) << "Caught exception while quitting";
    }
}

void ThinProtocol::onSetTranslations(WireProtocolReader payload) {
    if (const auto texts = payload.readString())
        setThinTranslations(escapedTextToMap(*texts));
}

void ThinProtocol::onNeedEnvironment(WireProtocolReader payload) {
    LOG(NONE, DBG2) << "thinControlNeedEnvironment";
    const auto id = payload.readVariableInt();
    if (!id)
        return;
    // The slots fill this in by reference. If none does, the empty value is sent all the same, so
    // the peer gets an answer to each readable question.
    std::string value;
    environmentValueNeeded.emit(ThinEnvironment(*id), value);
    sendEnvironmentValue(ThinEnvironment(*id), value, true);
}
