#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// The encodings that a thin message is made of. A variable-length integer has 7 bits a byte, the
// most significant first, and the highest bit set in all bytes but the last.

// Takes a variable-length integer off the front. None when it is cut off or longer than 5 bytes.
std::optional<uint32_t> takeVariableInt(std::string_view& bytes);

// Reads the fields of a payload one after another. A field that isn't there gives none and a log
// line. What it returns points into the payload.
class WireProtocolReader {
public:
    explicit WireProtocolReader(std::string_view payload) : m_rest(payload) {}

    bool isAtEnd() const { return m_rest.empty(); }

    std::optional<uint8_t> readU8();
    std::optional<bool> readBool();
    std::optional<uint32_t> readVariableInt();
    std::optional<std::string_view> readString();
    std::optional<std::string_view> readBytes(size_t count);  // 0: all that are left

private:
    std::string_view m_rest;
};

class WireProtocolWriter {
public:
    void writeU8(uint8_t byte) { m_bytes += char(byte); }
    void writeVariableInt(uint32_t value);
    // Its length and its bytes. False, and a log line, when they are 4 GiB or more.
    bool writeString(std::string_view text);
    // The bytes alone, for a reader who knows their number. False as well when there are none.
    bool writeBytes(std::string_view bytes);

    std::string takeBytes() { return std::move(m_bytes); }

private:
    std::string m_bytes;
};
