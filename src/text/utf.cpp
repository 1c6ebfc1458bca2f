#include "text/utf.h"

#include <utf8.h>

#include <algorithm>
#include <array>
#include <iterator>

namespace {

template <class To, class From, class Convert>
To converted(From text, Convert convert) {
    To result;
    result.reserve(text.size());
    try {
        convert(text.begin(), text.end(), std::back_inserter(result));
    } catch (const utf8::exception&) {
        return {};
    }
    if (!result.empty() && result.back() == 0)
        result.pop_back();
    return result;
}

// Takes off the text what it begins with, up to the first invalid sequence.
std::string_view takeValid(std::string_view& text) {
    const std::string_view valid = text.substr(0, utf8::find_invalid(text));
    text.remove_prefix(valid.size());
    return valid;
}

bool continuesCharacter(char byte) {
    return (byte & 0xC0) == 0x80;
}

// Takes off the byte that begins an invalid sequence and those that continue it.
void skipInvalid(std::string_view& text) {
    do {
        text.remove_prefix(1);
    } while (!text.empty() && continuesCharacter(text[0]));
}

struct Range {
    char32_t first, last;
};

constexpr std::array<Range, 6> nonPrintable = {{
    {0x00, 0x1F},      // control characters
    {0x7F, 0x9F},      // more of them
    {0x200B, 0x200F},  // of no width, direction marks
    {0x2028, 0x202E},  // line and paragraph separators, direction overrides
    {0x2060, 0x206F},  // of no width, direction isolates
    {0xFEFF, 0xFEFF},  // of no width, byte order mark
}};

bool isPrintable(char32_t character) {
    return std::ranges::none_of(nonPrintable, [&](const Range& range) {
        return character >= range.first && character <= range.last;
    });
}

}  // namespace

std::string toUtf8(std::u16string_view text) {
    return converted<std::string>(text, [](auto... range) { utf8::utf16to8(range...); });
}

std::u16string toWide(std::string_view text) {
    return converted<std::u16string>(text, [](auto... range) { utf8::utf8to16(range...); });
}

std::string_view firstBytes(std::string_view text, size_t size) {
    if (size >= text.size())
        return text;
    while (size > 0 && continuesCharacter(text[size]))
        --size;
    return text.substr(0, size);
}

std::string htmlEscape(std::string_view text) {
    std::string escaped;
    while (!text.empty()) {
        for (char c : takeValid(text)) {
            switch (c) {
                case '\n':
                    escaped += "<br/>";
                    break;
                case '&':
                    escaped += "&amp;";
                    break;
                case '"':
                    escaped += "&quot;";
                    break;
                case '\'':
                    escaped += "&apos;";
                    break;
                case '<':
                    escaped += "&lt;";
                    break;
                case '>':
                    escaped += "&gt;";
                    break;
                default:
                    escaped += c;
            }
        }
        if (!text.empty()) {
            escaped += "[bad-UTF8]";
            skipInvalid(text);
        }
    }
    return escaped;
}

std::string removeNonPrintable(std::string_view text) {
    std::string printable;
    while (!text.empty()) {
        const std::string_view valid = takeValid(text);
        for (auto next = valid.begin(); next != valid.end();) {
            const auto character = next;
            if (isPrintable(utf8::unchecked::next(next)))
                printable.append(character, next);
        }
        if (!text.empty())
            skipInvalid(text);
    }
    return printable;
}
