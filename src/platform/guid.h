#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// The 16 bytes that name an endpoint, a domain or a key. All zero: none.
class CGuid {
public:
    using Bytes = std::array<uint8_t, 16>;

    CGuid() = default;
    explicit CGuid(const Bytes& bytes) : m_bytes(bytes) {}

    static CGuid generate();

    // Exactly 16 bytes, else it throws std::runtime_error. `isSwapped`: the first three groups are
    // little-endian numbers.
    static CGuid fromBytes(const void* bytes, size_t size, bool isSwapped = false);

    // Takes every form of the texts below, in either letter case and also in braces. Logs any
    // other text and throws std::runtime_error.
    static CGuid fromString(std::string_view text);

    bool isNull() const { return *this == CGuid(); }
    const Bytes& bytes() const { return m_bytes; }

    // The bytes in order: "00112233-4455-6677-8899-aabbccddeeff".
    std::string toString() const;
    // The same without dashes.
    std::string toDigits() const;
    // The first three groups read as little-endian numbers: "33221100-5544-7766-8899-aabbccddeeff".
    std::string toStringSwapped() const;

    auto operator<=>(const CGuid&) const = default;

private:
    CGuid swapped() const;

    Bytes m_bytes = {};
};
