#include "text/hex.h"

#include <cstdint>

#include "text/strings.h"

std::string toHex(std::string_view bytes) {
    constexpr char digits[] = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const uint8_t byte : bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

std::optional<std::string> fromHex(std::string_view digits) {
    std::string bytes;
    bytes.reserve(digits.size() / 2);
    for (; !digits.empty(); digits.remove_prefix(2)) {
        const auto byte = wholeNumber<uint8_t>(digits.substr(0, 2), 16);
        if (!byte || digits.size() < 2)
            return std::nullopt;
        bytes += char(*byte);
    }
    return bytes;
}
