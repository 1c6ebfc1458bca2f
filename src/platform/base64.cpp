#include "platform/base64.h"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <cstdint>

namespace {

constexpr std::string_view digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr uint8_t skipped = 64;
constexpr uint8_t invalid = 65;

constexpr auto values = [] {
    std::array<uint8_t, 256> table;
    table.fill(invalid);
    for (uint8_t i = 0; i < digits.size(); ++i)
        table[uint8_t(digits[i])] = i;
    table['-'] = table['+'];
    table['_'] = table['/'];
    for (char blank : {' ', '\t', '\r', '\n'})
        table[uint8_t(blank)] = skipped;
    return table;
}();

}  // namespace

std::string base64Encode(std::string_view bytes, bool isPadded) {
    const size_t padding = isPadded ? 0 : (3 - bytes.size() % 3) % 3;
    constexpr size_t block = 3 << 20;  // the encoder counts in int
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    auto* out = reinterpret_cast<unsigned char*>(text.data());
    for (; !bytes.empty(); bytes.remove_prefix(std::min(block, bytes.size())))
        out += EVP_EncodeBlock(out, reinterpret_cast<const unsigned char*>(bytes.data()),
                               int(std::min(block, bytes.size())));
    text.resize(text.size() - padding);
    return text;
}

std::string base64Decode(std::string_view text) {
    text = text.substr(0, text.find_last_not_of("= \t\r\n") + 1);

    std::string bytes(text.size() / 4 * 3 + 3, '\0');
    char* out = bytes.data();
    uint32_t bits = 0;
    int count = 0;
    for (char c : text) {
        const uint8_t value = values[uint8_t(c)];
        if (value == skipped)
            continue;
        if (value == invalid)
            return {};
        bits = bits << 6 | value;
        count += 6;
        if (count >= 8) {
            count -= 8;
            *out++ = char(bits >> count);
        }
    }
    if (count == 6)  // a lone digit at the end
        return {};
    bytes.resize(size_t(out - bytes.data()));
    return bytes;
}
