#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

namespace nls {

// ASCII, whatever the locale.
constexpr bool isDigit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool isUpper(char c) {
    return c >= 'A' && c <= 'Z';
}
constexpr bool isLetter(char c) {
    return isUpper(c) || (c >= 'a' && c <= 'z');
}

// Reads on in a text, behind whose end there are NULs.
class Cursor {
public:
    Cursor(std::string_view text, size_t start) : m_text(text), m_position(start) {}

    size_t position() const { return m_position; }
    char peek() const { return m_position < m_text.size() ? m_text[m_position] : '\0'; }

    char take() { return m_text[m_position++]; }
    bool skip(std::string_view expected) {
        const bool found =
            peek() == expected.front() && m_text.substr(m_position).starts_with(expected);
        m_position += found ? expected.size() : 0;
        return found;
    }

    template <class Fits>
    std::string_view takeWhile(Fits fits) {
        const size_t start = m_position;
        while (m_position < m_text.size() && fits(m_text[m_position]))
            ++m_position;
        return m_text.substr(start, m_position - start);
    }

    // 0 without digits; 32767 for any larger number.
    int takeNumber() {
        int number = 0;
        for (; isDigit(peek()); ++m_position)
            number = std::min(number * 10 + (peek() - '0'), 32767);
        return number;
    }

private:
    std::string_view m_text;
    size_t m_position;
};

}  // namespace nls
