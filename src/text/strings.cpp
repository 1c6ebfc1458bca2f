#include "text/strings.h"

#include <algorithm>

namespace {

constexpr std::string_view whiteSpace = " \t\n\v\f\r";

constexpr char lower(char c) {
    return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c;
}
constexpr char upper(char c) {
    return c >= 'a' && c <= 'z' ? char(c - ('a' - 'A')) : c;
}

constexpr bool isHexDigit(char c) {
    return (c >= '0' && c <= '9') || (lower(c) >= 'a' && lower(c) <= 'f');
}

}  // namespace

std::string toLower(std::string text) {
    std::ranges::transform(text, text.begin(), lower);
    return text;
}

std::string toUpper(std::string text) {
    std::ranges::transform(text, text.begin(), upper);
    return text;
}

bool equalsIgnoreCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, lower, lower);
}

bool IgnoreCase::operator()(std::string_view a, std::string_view b) const {
    return std::ranges::lexicographical_compare(a, b, {}, lower, lower);
}

bool startsWith(std::string_view text, std::string_view prefix, bool caseSensitive) {
    return caseSensitive ? text.starts_with(prefix)
                         : equalsIgnoreCase(text.substr(0, prefix.size()), prefix);
}

std::string_view trim(std::string_view text) {
    return trimLeft(trimRight(text));
}

std::string_view trimLeft(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(whiteSpace), text.size()));
    return text;
}

std::string_view trimRight(std::string_view text) {
    return text.substr(0, text.find_last_not_of(whiteSpace) + 1);
}

std::string_view unquote(std::string_view text, char quote, char escape) {
    if (text.size() < 2 || text.front() != quote || text.back() != quote)
        return text;
    const std::string_view inside = text.substr(1, text.size() - 2);
    const size_t escapes = inside.size() - (inside.find_last_not_of(escape) + 1);
    return escapes % 2 == 0 ? inside : text;
}

std::vector<std::string> splitAny(std::string_view text, std::string_view delimiters) {
    std::vector<std::string> items;
    while (true) {
        const size_t end = text.find_first_of(delimiters);
        items.emplace_back(text.substr(0, end));
        if (end == text.npos)
            return items;
        text.remove_prefix(end + 1);
    }
}

std::string joinStrings(const std::vector<std::string>& items, std::string_view separator) {
    std::string text;
    for (const std::string& item : items) {
        if (&item != &items.front())
            text += separator;
        text += item;
    }
    return text;
}

bool wildcardMatch(std::string_view pattern, std::string_view text) {
    size_t star = pattern.find('*');
    if (star == pattern.npos)
        return text == pattern;
    if (!text.starts_with(pattern.substr(0, star)))
        return false;
    text.remove_prefix(star);

    // What stands between two stars may as well match where it first occurs.
    while (true) {
        pattern.remove_prefix(star + 1);
        star = pattern.find('*');
        if (star == pattern.npos)
            return text.ends_with(pattern);
        const size_t found = text.find(pattern.substr(0, star));
        if (found == text.npos)
            return false;
        text.remove_prefix(found + star);
    }
}

uint64_t hashText(std::string_view text) {
    uint64_t hash = 14695981039346656037U;
    for (const char byte : text)
        hash = (hash ^ uint8_t(byte)) * 1099511628211U;
    return hash;
}

bool isValidHostname(std::string_view host) {
    if (host.find_first_of("\\/*?\"<>|") != host.npos)
        return false;
    const auto colons = std::ranges::count(host, ':');
    if (colons < 2)
        return colons == 0;
    return std::ranges::all_of(splitAny(host, ":"), [](const std::string& group) {
        return group.size() <= 4 && std::ranges::all_of(group, isHexDigit);
    });
}
