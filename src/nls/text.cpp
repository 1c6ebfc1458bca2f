/*
 * Passes texts to the current translator, and packs them with their arguments for a reader
 * elsewhere.
 */
#include "nls/text.h"

#include "nls/text_formatter.h"
#include "nls/translator.h"
#include "text/escaped_text.h"

std::string nls::detail::translate(std::string_view text, std::span<const Argument> arguments) {
    return currentTranslator().translate(text, arguments);
}

std::string nls::detail::pack(std::string_view text, std::span<const Argument> arguments) {
    // Never freed, so that it can be used until the process ends.
    static const auto& specifiers =
        *new std::vector<FormatSpecifier>(CFormatSpecifierFactory::CreateDefaults());
    const auto packed =
        CTextFormatter(specifiers, std::locale::classic()).packArguments(text, arguments);
    // The body is always in the map, so only a second element is an argument.
    const bool hasArguments = packed.size() > 1;
    return hasArguments ? "#!$" + mapToEscapedText(packed) : std::string(text);
}

std::string unpack_ex_tr(std::string_view packed) {
    return currentTranslator().unpack_ex_tr(packed);
}
