#pragma once

#include <string_view>

// The characters of a UTF-8 text that lie within its first bytes, the last one whole.
inline std::string_view firstBytes(std::string_view text, size_t size) {
    if (size >= text.size())
        return text;
    while (size > 0 && (text[size] & 0xC0) == 0x80)
        --size;
    return text.substr(0, size);
}
