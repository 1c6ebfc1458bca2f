#include "socket/http_text.h"

#include <algorithm>
#include <cstdint>

namespace {

constexpr bool isAlphanumeric(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

}  // namespace

std::string urlEncode(std::string_view text) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string encoded;
    for (const char c : text) {
        if (isAlphanumeric(c) || std::string_view("-._~").find(c) != std::string_view::npos)
            encoded += c;
        else
            encoded += {'%', digits[uint8_t(c) >> 4], digits[uint8_t(c) & 15]};
    }
    return encoded;
}

bool isTokenText(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return isAlphanumeric(c) || c == '-' || c == '_';
    });
}

bool isPrintableText(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}
