#pragma once

#include <cstdint>
#include <locale>
#include <string>
#include <string_view>
#include <vector>

// A name that texts use for something whose wording belongs to the language pack: "#COMPANY", or
// "%fulldatetime" for an argument that is a time.
struct FormatSpecifier {
    enum class Kind {
        Time,          // format: as for strftime
        TimeInterval,  // format: letters of the units that are told, "YMWDHmS"
        Constant,      // format: the text itself
    };

    Kind kind;
    std::string name;
    std::string format;

    // Letters behind the name of an interval choose among its units: "%timeintervalHm".
    bool matches(std::string_view token) const {
        return token.starts_with(name) &&
               (token.size() == name.size() || kind == Kind::TimeInterval);
    }

    // For a time since 1970, or the length of an interval. A constant needs neither.
    std::string text(int64_t seconds, std::string_view token, const std::locale& locale) const;
};

namespace CFormatSpecifierFactory {

std::vector<FormatSpecifier> CreateDefaults();

// As a language pack defines it. Without a format it has that of the defaults. Throws
// std::runtime_error when the name or what the format asks for is unknown.
FormatSpecifier Create(std::string_view name, std::string_view format);

}  // namespace CFormatSpecifierFactory
