#include "nls/format_directives.h"

#include <algorithm>

#include "nls/cursor.h"

using namespace nls;
using std::ios;
using Type = DirectiveType;

namespace {

struct Length {
    std::string_view text;
    Type type;
};

constexpr Length lengths[] = {
    {"I32", Type::Int32},    {"I64", Type::Int64}, {"I", Type::Size},      {"Z", Type::Size},
    {"L", Type::LongDouble}, {"h", Type::Short},   {"ll", Type::LongLong}, {"l", Type::Long},
};

struct Conversion {
    char letter;
    Type type;
    ios::fmtflags flags;
    ios::fmtflags alternate;  // what "#" adds
};

constexpr Conversion conversions[] = {
    {'s', Type::Text, ios::dec, {}},
    {'d', Type::Int, ios::dec, {}},
    {'i', Type::Int, ios::dec, {}},
    {'u', Type::Int, ios::dec, {}},
    {'o', Type::Int, ios::oct, ios::showbase},
    {'x', Type::Int, ios::hex, ios::showbase},
    {'X', Type::Int, ios::hex | ios::uppercase, ios::showbase},
    {'a', Type::Double, ios::hex, ios::showbase},
    {'A', Type::Double, ios::hex | ios::uppercase, ios::showbase},
    {'e', Type::Double, ios::scientific, ios::showpoint},
    {'E', Type::Double, ios::scientific | ios::uppercase, ios::showpoint},
    {'f', Type::Double, ios::fixed, ios::showpoint},
    {'g', Type::Double, {}, ios::showpoint},
    {'G', Type::Double, ios::uppercase, ios::showpoint},
    {'c', Type::Char, ios::dec, {}},
    {'C', Type::WideChar, ios::dec, {}},
    {'S', Type::WideText, ios::dec, {}},
};

constexpr bool isFlag(char c) {
    return c == ' ' || c == '#' || c == '+' || c == '-' || c == '0';
}

// How many arguments the text may have: one for each "%", directive or not, that isn't doubled.
size_t countArguments(std::string_view text) {
    size_t count = 0;
    for (size_t i = 0; (i = text.find('%', i)) != text.npos && i + 1 < text.size(); ++i) {
        if (text[i + 1] == '%')
            ++i;
        else
            ++count;
    }
    return count;
}

// "%PATH%" names a variable of the environment and is no directive.
bool skipVariable(Cursor& at) {
    Cursor end = at;
    if (!isUpper(end.peek()))
        return false;
    end.takeWhile([](char c) { return isUpper(c) || c == '.' || c == '_'; });
    if (!end.skip("%"))
        return false;
    at = end;
    return true;
}

// "%fulldatetime", or "%fulldatetime2" for the second argument.
bool readSpecifier(Cursor at, const std::vector<FormatSpecifier>& specifiers, size_t argumentCount,
                   FormatDirective& directive) {
    const std::string_view token = at.takeWhile(isLetter);
    if (token.size() == 1 && !isUpper(token[0]))
        return false;  // "%s" and the like: no name is that short
    const auto specifier = std::ranges::find_if(
        specifiers, [&](const FormatSpecifier& known) { return known.matches(token); });
    if (specifier == specifiers.end())
        return false;

    if (isDigit(at.peek())) {
        const auto argument = size_t(at.take() - '0');
        if (argument < 1 || argument > argumentCount)
            return false;
        directive.argument = argument;
    }
    directive.end = at.position();
    directive.specifier = &*specifier;
    directive.token = token;
    return true;
}

bool readPrintf(Cursor at, size_t argumentCount, FormatDirective& directive) {
    DirectiveLayout& layout = directive.layout;
    ios::fmtflags flags{};
    bool alternate = false;
    const bool beginsWithNumber = isDigit(at.peek());
    const int number = at.takeNumber();
    if (beginsWithNumber && !at.skip("$")) {
        // Flags would stand before it: the zero of "%05d" belongs to the width.
        layout.width = number;
    } else {
        if (beginsWithNumber)
            directive.argument = size_t(number);
        for (const char flag : at.takeWhile(isFlag)) {
            if (flag == '#')
                alternate = true;
            else if (flag == '+')
                flags |= ios::showpos;
            else if (flag == '-')
                flags = (flags & ~ios::adjustfield) | ios::left;
            else if (flag == '0') {
                flags = (flags & ~ios::adjustfield) | ios::internal;
                layout.fill = '0';
            }
        }
        layout.width = at.takeNumber();
    }
    if (at.skip("."))
        layout.precision = at.takeNumber();

    const auto* length =
        std::ranges::find_if(lengths, [&](const Length& known) { return at.skip(known.text); });
    const auto* conversion = std::ranges::find(conversions, at.peek(), &Conversion::letter);
    if (conversion == std::end(conversions) || directive.argument < 1 ||
        directive.argument > argumentCount)
        return false;
    directive.end = at.position() + 1;

    directive.type = length == std::end(lengths) ? conversion->type : length->type;
    if (directive.type == Type::Long && conversion->type == Type::Double)
        directive.type = Type::LongDouble;
    layout.flags = conversion->flags | flags;
    if (alternate)
        layout.flags |= conversion->alternate;
    return true;
}

}  // namespace

FormatDirectives::FormatDirectives(std::string_view text,
                                   const std::vector<FormatSpecifier>& specifiers)
    : byArgument(countArguments(text)) {
    inText.reserve(byArgument.size());
    for (size_t i = 0; (i = text.find('%', i)) != text.npos;) {
        Cursor at(text, i + 1);
        if (at.skip("%") || skipVariable(at)) {
            i = at.position();
            continue;
        }
        FormatDirective& directive = inText.emplace_back();
        directive.start = i + 1;
        directive.argument = inText.size();
        if (readSpecifier(at, specifiers, byArgument.size(), directive) ||
            readPrintf(at, byArgument.size(), directive)) {
            i = directive.end;
        } else {
            inText.pop_back();
            ++i;
        }
    }
    for (FormatDirective& directive : inText)
        byArgument[directive.argument - 1] = &directive;
}
