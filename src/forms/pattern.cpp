#include "forms/pattern.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <algorithm>
#include <array>
#include <boost/algorithm/string/replace.hpp>
#include <memory>
#include <new>
#include <stdexcept>

namespace {

// Far more than any sensible expression takes, and done in a blink.
constexpr uint32_t maxSteps = 200'000;
constexpr uint32_t maxMemory = 32 << 10;  // KiB
constexpr size_t maxWays = 2000;          // enough for 300 letters without a blank

template <class T, void (*release)(T*)>
struct Releaser {
    void operator()(T* object) const { release(object); }
};
template <class T, void (*release)(T*)>
using Owned = std::unique_ptr<T, Releaser<T, release>>;

std::runtime_error failure(int code) {
    char text[256];
    pcre2_get_error_message(code, reinterpret_cast<PCRE2_UCHAR*>(text), sizeof text);
    return std::runtime_error(text);
}

PCRE2_SPTR bytes(std::string_view text) {
    return reinterpret_cast<PCRE2_SPTR>(text.data());
}

// Behind the "]" that ends the brackets that a pattern begins with.
size_t endOfBrackets(std::string_view pattern) {
    size_t at = 1;
    for (const char first : {'^', ']'})  // a "]" here is one of the characters
        at += pattern.substr(at).starts_with(first);
    while (at < pattern.size() && pattern[at] != ']') {
        const bool isClass = pattern.substr(at).starts_with("[:");  // as in [[:digit:]]
        const size_t end = isClass ? pattern.find(":]", at + 2) : pattern.npos;
        at = end == pattern.npos ? at + 1 : end + 2;
    }
    return std::min(at + 1, pattern.size());
}

// Brackets, a quoted text, an escaped character or one that stands for itself.
size_t sizeOfFirstPart(std::string_view pattern) {
    if (pattern[0] == '[')
        return endOfBrackets(pattern);
    if (!pattern.starts_with(R"(\Q)"))
        return pattern[0] == '\\' ? 2 : 1;
    const size_t end = pattern.find(R"(\E)");
    return end == pattern.npos ? end : end + 2;
}

// In POSIX a backslash between brackets is a character like others. The empty class before digits
// lets a "-" there begin no range, as the named one does.
std::string fromBrackets(std::string text) {
    boost::replace_all(text, R"(\)", R"(\\)");
    boost::replace_all(text, "[:digit:]", R"(\P{Any}0-9)");
    boost::replace_all(text, "[:^digit:]", R"(\P{Any}\x{0}-/:-\x{10FFFF})");
    boost::replace_all(text, "[:xdigit:]", R"(\P{Any}0-9A-Fa-f)");
    return text;
}

// Letters are those of every language, but digits only 0 to 9. And there are no groups with special
// powers, some of which can take very long.
std::string fromPosix(std::string_view pattern) {
    std::string result;
    while (!pattern.empty()) {
        if (pattern.starts_with("(?") || pattern.starts_with("(*"))
            throw std::runtime_error("quantifier without anything to repeat");
        const std::string part(pattern.substr(0, sizeOfFirstPart(pattern)));
        pattern.remove_prefix(part.size());
        if (part[0] == '[')
            result += '[' + fromBrackets(part.substr(1));
        else
            result += part == R"(\d)" ? "[0-9]" : part == R"(\D)" ? "[^0-9]" : part;
    }
    return result;
}

}  // namespace

bool fitsPattern(std::string_view text, std::string_view pattern) {
    const std::string translated = fromPosix(pattern);
    int error = 0;
    size_t errorAt = 0;
    const Owned<pcre2_code, pcre2_code_free> code(
        pcre2_compile(bytes(translated), translated.size(),
                      PCRE2_UTF | PCRE2_UCP | PCRE2_DOTALL | PCRE2_ANCHORED | PCRE2_ENDANCHORED,
                      &error, &errorAt, nullptr));
    if (!code)
        throw failure(error);

    const Owned<pcre2_match_context, pcre2_match_context_free> limits(
        pcre2_match_context_create(nullptr));
    const Owned<pcre2_match_data, pcre2_match_data_free> match(pcre2_match_data_create(1, nullptr));
    if (!limits || !match)
        throw std::bad_alloc();
    pcre2_set_match_limit(limits.get(), maxSteps);
    pcre2_set_heap_limit(limits.get(), maxMemory);
    int result = pcre2_match(code.get(), bytes(text), text.size(), 0, 0, match.get(), limits.get());
    if (result == PCRE2_ERROR_MATCHLIMIT) {
        // Popular patterns such as "(\w+-?)*" fit in so many ways that trying one after the other
        // doesn't end. This follows all of them at once, up to where the longest ends.
        std::array<int, maxWays> ways;
        pcre2_set_match_limit(limits.get(), 1);  // not again for parts of the pattern
        result = pcre2_dfa_match(code.get(), bytes(text), text.size(), 0, 0, match.get(),
                                 limits.get(), ways.data(), ways.size());
        if (result >= 0 && pcre2_get_ovector_pointer(match.get())[1] != text.size())
            return false;
    }
    if (result < 0 && result != PCRE2_ERROR_NOMATCH)
        throw failure(result);
    return result >= 0;
}
