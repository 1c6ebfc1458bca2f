#pragma once

#include <compare>
#include <string>

// How much of itself a support session shows: 0 is normal, 1 and 2 are the two quiet ways.
class QuietMode {
public:
    QuietMode() = default;
    // Any other number or text is logged and gives the normal mode.
    static QuietMode fromInt(int value);
    // `ok` becomes false for a text that is no number at all.
    static QuietMode fromString(const std::string& text, bool* ok = nullptr);

    int toInt() const { return m_mode; }
    std::string toString() const { return std::to_string(m_mode); }

    auto operator<=>(const QuietMode&) const = default;

private:
    int m_mode = 0;
};
