#include "thin/wire_protocol.h"

#include <limits>

#include "log/log.h"

namespace {

constexpr size_t longestVariableInt = 5;

bool isTooLong(std::string_view bytes) {
    const bool is = bytes.size() > std::numeric_limits<uint32_t>::max();
    if (is)
        LOG(NONE, ERROR) << "Overlong write detected";
    return is;
}

}  // namespace

std::optional<uint32_t> takeVariableInt(std::string_view& bytes) {
    uint32_t value = 0;
    for (size_t i = 0; i < bytes.size() && i < longestVariableInt; ++i) {
        const auto byte = uint8_t(bytes[i]);
        value = value << 7 | (byte & 0x7F);
        if (byte < 0x80) {
            bytes.remove_prefix(i + 1);
            return value;
        }
    }
    return std::nullopt;
}

std::optional<uint8_t> WireProtocolReader::readU8() {
    if (m_rest.empty()) {
        LOG(NONE, ERROR) << "Malformed protocol message: readU8";
        return std::nullopt;
    }
    const auto byte = uint8_t(m_rest.front());
    m_rest.remove_prefix(1);
    return byte;
}

std::optional<bool> WireProtocolReader::readBool() {
    const auto byte = readU8();
    return byte ? std::optional(*byte != 0) : std::nullopt;
}

std::optional<uint32_t> WireProtocolReader::readVariableInt() {
    const auto value = takeVariableInt(m_rest);
    if (!value && m_rest.size() < longestVariableInt)
        LOG(NONE, ERROR) << "Malformed protocol message: readU8";
    else if (!value)
        LOG(NONE, ERROR) << "Malicious protocol message readVariableInt";
    return value;
}

std::optional<std::string_view> WireProtocolReader::readString() {
    const auto length = readVariableInt();
    if (!length)
        return std::nullopt;
    return *length == 0 ? std::string_view() : readBytes(*length);
}

std::optional<std::string_view> WireProtocolReader::readBytes(size_t count) {
    if (count > m_rest.size()) {
        LOG(NONE, ERROR) << "Malformed protocol message: readBytes";
        return std::nullopt;
    }
    const std::string_view bytes = m_rest.substr(0, count == 0 ? m_rest.npos : count);
    m_rest.remove_prefix(bytes.size());
    return bytes;
}

void WireProtocolWriter::writeVariableInt(uint32_t value) {
    for (int shift = 28; shift > 0; shift -= 7) {
        if (value >> shift)
            writeU8(uint8_t(0x80 | value >> shift));
    }
    writeU8(value & 0x7F);
}

bool WireProtocolWriter::writeString(std::string_view text) {
    if (isTooLong(text))
        return false;
    writeVariableInt(uint32_t(text.size()));
    return text.empty() || writeBytes(text);
}

bool WireProtocolWriter::writeBytes(std::string_view bytes) {
    if (bytes.empty())
        LOG(NONE, FATAL_ERROR) << "Attempting to write invalid data";
    if (bytes.empty() || isTooLong(bytes))
        return false;
    m_bytes += bytes;
    return true;
}
