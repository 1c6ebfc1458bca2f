#include "socket/http_text.h"

#include <algorithm>
#include <cstdint>

#include "text/utf.h"

namespace {

constexpr bool isAlphanumeric(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

}  // namespace

std::string urlEncode(std::string_view text, std::string_view kept) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string encoded;
    for (const char c : text) {
        if (isAlphanumeric(c) || std::string_view("-._~").find(c) != std::string_view::npos ||
            kept.find(c) != kept.npos)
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

std::string_view loggableText(std::string_view text) {
    constexpr size_t longest = 1000;
    return firstBytes(text, longest);
}

std::string_view loggableValue(std::string_view name, std::string_view value) {
    constexpr std::string_view secrets[] = {"authorization", "cookie", "location",
                                            "proxy-authorization", "set-cookie"};
    return std::ranges::find(secrets, name) == std::end(secrets) ? loggableText(value) : "****";
}

std::string loggableTarget(std::string target) {
    constexpr std::string_view key = "gskey=";
    for (size_t at = 0; (at = target.find(key, at)) != target.npos;) {
        at += key.size();
        target.replace(at, std::min(target.find('&', at), target.size()) - at, "****");
    }
    return target;
}
