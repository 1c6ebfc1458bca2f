#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// Small questions and changes to texts. Letter case and white space are those of ASCII,
// whatever the locale; other bytes pass unchanged. What is returned as a view points into the
// text given.

std::string toLower(std::string text);
std::string toUpper(std::string text);
bool equalsIgnoreCase(std::string_view a, std::string_view b);
struct IgnoreCase {  // the order of a map or set in which "a" and "A" are one key
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};
bool startsWith(std::string_view text, std::string_view prefix, bool caseSensitive);

// Without the blanks, tabs, line feeds and their like at both ends, or at one.
std::string_view trim(std::string_view text);
std::string_view trimLeft(std::string_view text);
std::string_view trimRight(std::string_view text);

// Without the quotes around it, when it begins with one and ends with another that no escape
// character belongs to. Inside, nothing changes.
std::string_view unquote(std::string_view text, char quote, char escape);

// Splits at each of the delimiters: one item more than there are delimiters, some maybe empty.
std::vector<std::string> splitAny(std::string_view text, std::string_view delimiters);
std::string joinStrings(const std::vector<std::string>& items, std::string_view separator);

// "*" in the pattern stands for any text.
bool wildcardMatch(std::string_view pattern, std::string_view text);

// The 64-bit FNV-1a hash, to tell texts apart by a short name. Whoever tries finds another text
// that has the same.
uint64_t hashText(std::string_view text);

// Whether a name or an IPv6 address may be that of a host. Looks for forbidden characters only;
// the empty name passes.
bool isValidHostname(std::string_view host);

// The number that is the whole text: digits with at most a "-" before them.
template <std::integral T>
std::optional<T> wholeNumber(std::string_view text, int base = 10) {
    T number = 0;
    const char* const end = text.data() + text.size();
    if (std::from_chars(text.data(), end, number, base) != std::from_chars_result{end, {}})
        return std::nullopt;
    return number;
}

// The number that a text begins with, as the standard streams read it: white space before it and
// anything behind it don't matter, no number is 0, and too large a one gives the nearest limit.
template <std::integral T>
T stringToNumber(std::string_view text) {
    text = trimLeft(text);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+'))
        text.remove_prefix(1);

    using Limits = std::numeric_limits<T>;
    const bool belowZero = negative && Limits::is_signed;
    std::make_unsigned_t<T> size = 0;
    const auto error = std::from_chars(text.data(), text.data() + text.size(), size).ec;
    const auto largest = std::make_unsigned_t<T>(Limits::max()) + belowZero;
    if (error == std::errc::result_out_of_range || size > largest)
        return belowZero ? Limits::min() : Limits::max();
    return T(negative ? 0 - size : size);
}

inline int stringToInt(std::string_view text) {
    return stringToNumber<int>(text);
}
inline int64_t stringToInt64(std::string_view text) {
    return stringToNumber<int64_t>(text);
}
