#include "thin/message.h"

#include "thin/wire_protocol.h"

namespace {

constexpr uint32_t longestPayload = 64 << 20;

// The header without its first byte, which is its length. False when it is malformed.
bool readHeader(std::string_view header, ThinProtocolMessage& message, uint32_t& payloadSize) {
    const auto read = [&header](uint32_t& field) {
        const auto value = takeVariableInt(header);
        field = value.value_or(0);
        return value.has_value();
    };
    if (!read(message.type) || !read(payloadSize) || payloadSize > longestPayload)
        return false;
    const uint32_t form = message.type;
    if (form == thinResponseRequested && !(read(message.flags) && read(message.type)))
        return false;
    if (form == thinResponse && !(read(message.flags) && read(message.extra)))
        return false;
    message.more = header;
    return true;
}

}  // namespace

std::string ThinProtocolMessage::packHeader() const {
    const bool isRequest = type != thinResponse && flags != 0;
    WireProtocolWriter header;
    header.writeVariableInt(isRequest ? uint32_t(thinResponseRequested) : type);
    header.writeVariableInt(uint32_t(payload.size()));
    if (isRequest || type == thinResponse) {
        header.writeVariableInt(flags);
        header.writeVariableInt(isRequest ? type : extra);
    }
    std::string fields = header.takeBytes();
    return char(fields.size()) + std::move(fields);
}

Deframed deframe(std::string_view& bytes, ThinProtocolMessage& message) {
    message = {};
    if (bytes.empty())
        return Deframed::Incomplete;
    const size_t headerSize = uint8_t(bytes[0]);
    if (headerSize < 2)
        return Deframed::Malformed;
    if (bytes.size() <= headerSize)
        return Deframed::Incomplete;

    ThinProtocolMessage received;
    uint32_t payloadSize = 0;
    if (!readHeader(bytes.substr(1, headerSize), received, payloadSize))
        return Deframed::Malformed;
    const std::string_view rest = bytes.substr(1 + headerSize);
    if (rest.size() < payloadSize)
        return Deframed::Incomplete;

    received.payload = rest.substr(0, payloadSize);
    message = std::move(received);
    bytes = rest.substr(payloadSize);
    return Deframed::Complete;
}
