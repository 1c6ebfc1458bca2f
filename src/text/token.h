#pragma once

#include <algorithm>
#include <string_view>

// Takes what stands before the first delimiter off the text, and the delimiter, too. A text without
// one is taken whole.
inline std::string_view popToken(std::string_view& text, char delimiter) {
    const std::string_view token = text.substr(0, text.find(delimiter));
    text.remove_prefix(std::min(token.size() + 1, text.size()));
    return token;
}
