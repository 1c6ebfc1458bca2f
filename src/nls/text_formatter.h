#pragma once

#include <locale>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "nls/argument.h"
#include "nls/format_specifier.h"

struct FormatDirective;
struct FormatDirectives;

// Fills a text in: directives such as "%s", "%2$d" and "%fulldatetime" with arguments, markers
// such as "#COMPANY" with the text of the specifier of that name.
//
// The text and the specifiers may come from outside: what isn't understood stays as it is
// written, and markers insert a limited amount of text in all. Make a formatter for one text. It
// refers to what it was made of.
class CTextFormatter {
public:
    CTextFormatter(const std::vector<FormatSpecifier>& specifiers, const std::locale& locale)
        : m_specifiers(specifiers), m_locale(locale) {}

    std::string format(std::string_view text, nls::Arguments arguments);

    // The arguments as texts, under "arg1", "arg2" and so on, and the text itself under "body".
    std::map<std::string, std::string> packArguments(std::string_view text,
                                                     nls::Arguments arguments) const;

    // With the texts of such arguments. Throws std::runtime_error for a directive whose argument
    // can be packed but not unpacked.
    std::string formatPacked(std::string_view text, const std::vector<std::string>& arguments);

    // Markers only: "%" has no meaning.
    std::string replaceMarkers(std::string_view text);

private:
    std::string assemble(std::string_view text, std::string_view signs,
                         const FormatDirectives& directives, bool (*isPartOfName)(char));
    bool use(size_t room);
    std::optional<std::string> markerText(std::string_view name);
    std::string unpack(const FormatDirective& directive, const std::string& argument);

    const std::vector<FormatSpecifier>& m_specifiers;
    const std::locale& m_locale;
    std::vector<const FormatSpecifier*> m_expanding;  // the markers within whose text we are
    size_t m_room = 1 << 20;  // for what markers and repeated arguments insert
};
