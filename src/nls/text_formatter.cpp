/*
 * Puts arguments and the words of a language pack into a text. format() takes live arguments,
 * packArguments() turns them into plain strings, and formatPacked() puts such strings into a text.
 * Both ways of formatting first fill the directives in the order of the arguments; assemble() then
 * builds the result in the order of the text, so a translation can swap them. For markers within
 * markers, assemble(), markerText() and replaceMarkers() call each other, bounded by the shared
 * m_room and m_expanding.
 */
#include "nls/text_formatter.h"

#include <algorithm>
#include <concepts>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "nls/cursor.h"
#include "nls/format_directives.h"
#include "runtime/clocks.h"
#include "text/strings.h"
#include "text/utf.h"

using namespace nls;
using Type = DirectiveType;
using Layout = DirectiveLayout;
using Kind = FormatSpecifier::Kind;

namespace {

// What the name behind a "#" consists of, in a text and in an argument.
constexpr bool isOfName(char c) {
    return isLetter(c) || c == '_';
}
// Here digits belong to the name and lower case ends it: in an argument "#PRODUCT2" asks for
// PRODUCT2, in a text for PRODUCT with a "2" behind it.
constexpr bool isOfNameInArgument(char c) {
    return isUpper(c) || isDigit(c) || c == '_';
}

// The signs that have a meaning, one or two of them.
constexpr std::string_view all = "%#";
constexpr std::string_view markersOnly = "#";

// Where the next sign is that has something behind it; else the end of the text.
size_t findSign(std::string_view text, size_t start, std::string_view signs) {
    // A sign at the very end is plain text, which lets callers read text[i + 1] without a check:
    // "50%" gives 3, its size.
    for (size_t i = start; i + 1 < text.size(); ++i)
        if (text[i] == signs.front() || text[i] == signs.back())
            return i;
    return text.size();
}

// Without any, a text stays as it is, "%%" and "##" included.
bool hasPlaceholders(std::string_view text, std::string_view signs) {
    for (size_t i = 0; (i = findSign(text, i, signs)) < text.size(); ++i)
        if (text[i + 1] != text[i])
            return true;
    return false;
}

template <class T>
std::string write(const T& value, const Layout& layout, const std::locale& locale) {
    // The shortcuts must write what the stream would. Integers need the classic locale for that,
    // as others may group digits, and a char is left out because std::to_string() would turn 'A'
    // into "65".
    if (layout == Layout{}) {
        if constexpr (std::convertible_to<T, std::string_view>)
            return std::string(value);
        else if constexpr (std::integral<T> && !std::same_as<T, char>)
            if (locale == std::locale::classic())
                return std::to_string(value);
    }
    std::ostringstream out;
    out.imbue(locale);
    out.flags(layout.flags);
    out.fill(layout.fill);
    out.width(layout.width);
    if (layout.precision > 0)
        out.precision(layout.precision);
    out << value;
    return std::move(out).str();
}

// The type of the directive decides which kind of argument is asked for; one that is missing or of
// another kind gives an empty text.
std::string takeText(Arguments& arguments, Type type, const Layout& layout,
                     const std::locale& locale) {
    const auto written = [&](const auto* value) {
        return value ? write(*value, layout, locale) : std::string();
    };
    switch (type) {
        case Type::Double:
        case Type::LongDouble:
            return written(arguments.take<double>());
        case Type::Char:
            return written(arguments.take<char>());
        case Type::WideChar:
            if (const auto* character = arguments.take<char16_t>())
                return write(toUtf8({character, 1}), layout, locale);
            return {};
        case Type::Text:
            return written(arguments.take<std::string_view>());
        case Type::WideText:
            if (const auto* text = arguments.take<std::u16string_view>())
                return write(toUtf8(*text), layout, locale);
            return {};
        default:
            break;
    }

    const auto* integer = arguments.take<Argument::Integer>();
    if (!integer)
        return {};
    // The width shows in the digits: with hexadecimal flags -1 is "ffff" as Short and "ffffffff"
    // as a 32-bit Int, but has sixteen digits as LongLong.
    const int64_t value = integer->value;
    if (type == Type::Size)
        return write(uint64_t(value), layout, locale);
    if (type == Type::Short)
        return write(int16_t(value), layout, locale);
    if (type == Type::LongLong || type == Type::Int64 || (type == Type::Int && integer->is64Bit))
        return write(value, layout, locale);
    return write(int32_t(value), layout, locale);
}

// The argument of a specifier; 0 for a constant, which takes none.
std::optional<int64_t> takeSeconds(Arguments& arguments, Kind kind) {
    if (kind == Kind::Constant)
        return 0;
    const auto* integer = arguments.take<Argument::Integer>();
    if (!integer)
        return {};
    // An interval is unsigned with 32 bits, so -1 counts as 4294967295; unpack() reads the same
    // range.
    return kind == Kind::TimeInterval ? uint32_t(integer->value) : integer->value;
}

}  // namespace

std::string CTextFormatter::format(std::string_view text, Arguments arguments) {
    const FormatDirectives directives(text, m_specifiers);
    if (directives.byArgument.empty() && !hasPlaceholders(text, all))
        return std::string(text);

    // Goes by argument and not by place in the text, as take() is given no index and relies on the
    // order of the calls.
    for (FormatDirective* directive : directives.byArgument) {
        if (!directive)
            continue;
        if (directive->specifier) {
            if (const auto seconds = takeSeconds(arguments, directive->specifier->kind))
                directive->write(directive->specifier->text(*seconds, directive->token, m_locale));
        } else if (directive->type == Type::Text && directive->layout == Layout{}) {
            // The most frequent case needs no copy.
            if (const auto* given = arguments.take<std::string_view>())
                directive->text = *given;
        } else {
            directive->write(takeText(arguments, directive->type, directive->layout, m_locale));
        }
    }
    return assemble(text, all, directives, isOfName);
}

std::map<std::string, std::string> CTextFormatter::packArguments(std::string_view text,
                                                                 Arguments arguments) const {
    std::map<std::string, std::string> packed{{"body", std::string(text)}};
    const FormatDirectives directives(text, m_specifiers);
    for (size_t i = 0; i < directives.byArgument.size(); ++i) {
        // Created before the directive is looked at, so that the numbering has no gaps. "%d of %d"
        // with 2 and 5 gives arg1 "2" and arg2 "5".
        std::string& argument = packed["arg" + std::to_string(i + 1)];
        const FormatDirective* directive = directives.byArgument[i];
        if (!directive)
            continue;
        // The layout is left out here, as unpack() applies that of the reader's own text. The
        // classic locale keeps digits ungrouped, so that they can be parsed again.
        if (!directive->specifier)
            argument = takeText(arguments, directive->type, {}, std::locale::classic());
        else if (const auto seconds = takeSeconds(arguments, directive->specifier->kind))
            argument = directive->specifier->kind == Kind::Constant ? directive->specifier->format
                                                                    : std::to_string(*seconds);
    }
    return packed;
}

std::string CTextFormatter::formatPacked(std::string_view text,
                                         const std::vector<std::string>& arguments) {
    const FormatDirectives directives(text, m_specifiers);
    if (directives.byArgument.empty() && !hasPlaceholders(text, all))
        return std::string(text);

    // The text and the arguments come separately and may differ in number; what has no partner is
    // passed over.
    const size_t count = std::min(directives.byArgument.size(), arguments.size());
    for (size_t i = 0; i < count; ++i)
        if (FormatDirective* directive = directives.byArgument[i])
            directive->write(unpack(*directive, arguments[i]));
    return assemble(text, all, directives, isOfName);
}

std::string CTextFormatter::unpack(const FormatDirective& directive, const std::string& argument) {
    if (const FormatSpecifier* specifier = directive.specifier) {
        const int64_t seconds = specifier->kind == Kind::TimeInterval
                                    ? stringToNumber<uint32_t>(argument)
                                    : stringToInt64(argument);
        return specifier->text(seconds, directive.token, m_locale);
    }
    switch (directive.type) {
        case Type::Int: {
            // A negative number in hexadecimal has as many digits as it had before packing.
            const int64_t value = stringToInt64(argument);
            const std::locale& locale = std::locale::classic();
            // -1 is written from 32 bits, while 4294967295 doesn't fit int32_t and is written from
            // 64; in hexadecimal both give "ffffffff".
            return std::in_range<int32_t>(value) ? write(int32_t(value), directive.layout, locale)
                                                 : write(value, directive.layout, locale);
        }
        case Type::Char:
            return argument.substr(0, 1);
        case Type::WideChar:
            return toUtf8(toWide(argument));
        case Type::Text:
        case Type::WideText:
            // Only markers count within an argument; a "%" in it is copied and never read as a
            // directive.
            return assemble(argument, markersOnly, {}, isOfNameInArgument);
        default:
            throw std::runtime_error(
                "The unpack procedure for this native type is not implemented. type = " +
                std::to_string(int(directive.type)));
    }
}

std::string CTextFormatter::replaceMarkers(std::string_view text) {
    return hasPlaceholders(text, markersOnly) ? assemble(text, markersOnly, {}, isOfName)
                                              : std::string(text);
}

std::string CTextFormatter::assemble(std::string_view text, std::string_view signs,
                                     const FormatDirectives& directives,
                                     bool (*isPartOfName)(char)) {
    std::string out;
    auto directive = directives.inText.begin();
    size_t i = 0;
    for (size_t sign; (sign = findSign(text, i, signs)) < text.size();) {
        out += text.substr(i, sign - i);
        i = sign + 1;
        if (text[i] == text[sign]) {
            ++i;
        } else if (text[sign] == '%') {
            // `start` is the place behind the "%". Directives that the scan has already passed are
            // dropped, which needs inText to be sorted by place.
            while (directive != directives.inText.end() && directive->start < i)
                ++directive;
            if (directive != directives.inText.end() && directive->start == i) {
                const auto argument = directives.byArgument[directive->argument - 1]->text;
                // Once the room is used up the argument is left out, but its directive is still
                // stepped over.
                if (use(argument.size()))
                    out += argument;
                i = directive->end;
                continue;
            }
        } else {
            const std::string_view name = Cursor(text, i).takeWhile(isPartOfName);
            if (const auto marker = markerText(name)) {
                out += *marker;
                i += name.size();
                continue;
            }
        }
        // Reached for a doubled sign, which is written once, and for one that starts neither a
        // directive nor a known marker. In the latter case `i` stands right behind the sign, so
        // the rest of "#nowhere" follows as plain text.
        out += text[sign];
    }
    out += text.substr(i);
    return out;
}

// Markers whose texts hold each other, or a wide argument in many places, could otherwise make a
// small language pack fill the memory.
bool CTextFormatter::use(size_t room) {
    // A request may exceed what is left once: with 10 left, 25 is granted and leaves 0, and the
    // next call is refused. The methods here only lower m_room, so all calls on one formatter
    // share it.
    const bool isLeft = m_room > 0;
    m_room -= std::min(m_room, room);
    return isLeft;
}

std::optional<std::string> CTextFormatter::markerText(std::string_view name) {
    const auto specifier = std::ranges::find(m_specifiers, name, &FormatSpecifier::name);
    // A marker met again within its own text gives nothing, so assemble() leaves it as "#NAME" and
    // the recursion ends. The flat charge is tested last, so that unknown names cost nothing, and
    // it limits the number of markers even when their texts are empty.
    if (specifier == m_specifiers.end() || std::ranges::count(m_expanding, &*specifier) ||
        !use(1000))  // also of the stack
        return {};

    std::string text;
    if (specifier->kind == Kind::Constant) {
        m_expanding.push_back(&*specifier);
        text = replaceMarkers(specifier->format);
        m_expanding.pop_back();
    } else {
        // A marker has no argument, so a time is the present one and an interval is 0.
        const int64_t seconds = specifier->kind == Kind::Time ? clocks::wallSeconds().value : 0;
        text = specifier->text(seconds, {}, m_locale);
    }
    // Inner texts are charged again with the text around them: with A as "x#B" and B as "yz", B
    // costs 1002 and A 1003.
    use(text.size());
    return text;
}
