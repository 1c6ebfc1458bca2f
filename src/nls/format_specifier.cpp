#include "nls/format_specifier.h"

#include <algorithm>
#include <ctime>
#include <iomanip>
#include <sstream>
#include <stdexcept>

#include "log/log.h"
#include "nls/cursor.h"
#include "nls/text.h"
#include "nls/translator_configuration.h"

namespace {

using Kind = FormatSpecifier::Kind;

struct Default {
    Kind kind;
    std::string_view name;
    std::string_view format;
};

constexpr std::string_view allUnits = "YMWDHmS";

// A language pack expands its texts in this order.
constexpr Default defaults[] = {
    {Kind::Time, "abbrdatetime", "%d %b %Y %I:%M %p"},
    {Kind::Time, "abbrfulldatefulltimez", "%a, %b %d,%Y %I:%M %p %Z"},
    {Kind::Time, "bubblechattime", "%#I:%M %p"},
    {Kind::Time, "chattime", "%H:%M:%S"},
    {Kind::Time, "date", "%m/%d/%Y"},
    {Kind::Time, "datetime", "%m/%d/%Y %I:%M:%S %p"},
    {Kind::Time, "fulldatefulltime", "%A, %B %d, %Y, %I:%M:%S %p"},
    {Kind::Time, "fulldateshorttimez", "%B %d, %Y %I:%M %p %Z"},
    {Kind::Time, "fulldatetime", "%B %d, %Y %I:%M:%S %p"},
    {Kind::Time, "fulldatetimez", "%B %d, %Y %I:%M:%S %p %Z"},
    {Kind::Time, "logtime", "%Y%m%d %H%M%S"},
    {Kind::Time, "longdate", "%B %d, %Y"},
    {Kind::Time, "longtime", "%H:%M:%S"},
    {Kind::Time, "shortdate", "%m/%d/%Y"},
    {Kind::Time, "shorttime", "%I:%M %p"},
    {Kind::Time, "time", "%H:%M:%S"},
    {Kind::Time, "timedate", "%I:%M:%S %p %m/%d/%Y"},
    {Kind::Time, "timez", "%I:%M %p %Z"},
    {Kind::TimeInterval, "timeinterval", allUnits},
    {Kind::Constant, "ABR_PRODUCT", ""},
    {Kind::Constant, "APPLIANCE", ""},
    {Kind::Constant, "CALLBACK_BUTTON", ""},
    {Kind::Constant, "CALLBACK_BUTTONS", ""},
    {Kind::Constant, "COMPANY", ""},
    {Kind::Constant, "COPYRIGHT_NOTICE", ""},
    {Kind::Constant, "COPYRIGHT_YEAR", ""},
    {Kind::Constant, "FORMAL_COMPANY", ""},
    {Kind::Constant, "HARLEN_CLIENT", ""},
    {Kind::Constant, "HARLEN_CLIENTS", ""},
    {Kind::Constant, "PRODUCT", ""},
    {Kind::Constant, "PRODUCT_MARKETING_SLOGAN", ""},
    {Kind::Constant, "PRODUCT_MARKETING_URL", ""},
    {Kind::Constant, "PRODUCT_URL", ""},
    {Kind::Constant, "PRODUCT_URL_LABEL", ""},
};

// Each letter behind a "%" must be one of the allowed; flags and widths aren't.
bool isAllowed(std::string_view format, std::string_view letters) {
    for (size_t i = 0; (i = format.find('%', i)) != format.npos; i += 2) {
        if (i + 1 == format.size() ||
            (format[i + 1] != '%' && letters.find(format[i + 1]) == letters.npos))
            return false;
    }
    return true;
}

// Packs name products and components that this program has no text about.
bool isConstantName(std::string_view name) {
    return !name.empty() && nls::isUpper(name[0]) && std::ranges::all_of(name, [](char c) {
        return nls::isUpper(c) || nls::isDigit(c) || c == '_';
    });
}

std::string timeText(std::string format, int64_t seconds, const std::locale& locale) {
    // Both may come from outside, and a time beyond all years has no text anyway.
    const int64_t offset = TranslatorConfiguration::instance().timeOffset.at(seconds);
    const auto time = time_t(uint64_t(seconds) + uint64_t(offset));

    // localtime_r alone would keep the time zone that the process started with.
    tzset();
    std::tm local{};
    if (!localtime_r(&time, &local))
        return {};

    // The hour without a leading zero, for which std::put_time has nothing.
    if (const size_t hour = format.find("%#I"); hour != format.npos)
        format.replace(hour, 3, std::to_string((local.tm_hour + 11) % 12 + 1));

    std::ostringstream out;
    out.imbue(locale);
    out << std::put_time(&local, format.c_str());
    return std::move(out).str();
}

struct Unit {
    char letter;
    double seconds;
    std::string_view text;
};

constexpr Unit units[] = {
    {'Y', 31556926, "%1$u year(s)"}, {'M', 2629743.83, "%1$u month(s)"},
    {'W', 604800, "%1$u week(s)"},   {'D', 86400, "%1$u day(s)"},
    {'H', 3600, "%1$u hour(s)"},     {'m', 60, "%1$u minute(s)"},
    {'S', 1, "%1$u second(s)"},
};

std::string intervalText(std::string_view format, std::string_view wanted, int64_t seconds) {
    int64_t counts[std::size(units)] = {};
    for (size_t i = 0; i < std::size(units); ++i) {
        const Unit& unit = units[i];
        if (format.find(unit.letter) == format.npos || wanted.find(unit.letter) == wanted.npos)
            continue;
        // A full hour is told as 60 minutes, and so on. Only the seconds take all that is left.
        if (double(seconds) > unit.seconds || unit.letter == 'S')
            counts[i] = int64_t(double(seconds) / unit.seconds);
        seconds -= int64_t(double(counts[i]) * unit.seconds);
    }

    std::vector<std::string> parts;
    for (const char letter : format) {
        const auto* unit = std::ranges::find(units, letter, &Unit::letter);
        if (unit != std::end(units) && counts[unit - units])
            parts.push_back(TR(unit->text, counts[unit - units]));
    }

    std::string text;
    for (size_t i = 0; i < parts.size(); ++i) {
        if (i > 0)
            text += i + 1 < parts.size() ? TR(",") + " " : " " + TR("and") + " ";
        text += parts[i];
    }
    return text;
}

}  // namespace

std::string FormatSpecifier::text(int64_t seconds, std::string_view token,
                                  const std::locale& locale) const {
    switch (kind) {
        case Kind::Time:
            return timeText(format, seconds, locale);
        case Kind::TimeInterval:
            return intervalText(
                format, token.size() > name.size() ? token.substr(name.size()) : allUnits, seconds);
        case Kind::Constant:
            break;
    }
    return format;
}

std::vector<FormatSpecifier> CFormatSpecifierFactory::CreateDefaults() {
    TRACE(NLS, DBG1, "CFormatSpecifierFactory::CreateDefaults");
    std::vector<FormatSpecifier> specifiers;
    for (const Default& known : defaults)
        specifiers.push_back({known.kind, std::string(known.name), std::string(known.format)});
    return specifiers;
}

FormatSpecifier CFormatSpecifierFactory::Create(std::string_view name, std::string_view format) {
    const auto* known = std::ranges::find(defaults, name, &Default::name);
    if (known == std::end(defaults)) {
        if (!isConstantName(name))
            throw std::runtime_error("Format specifier class not implemented for " +
                                     std::string(name));
        return {Kind::Constant, std::string(name), std::string(format)};
    }
    if (known->kind != Kind::Constant &&
        !isAllowed(format, known->kind == Kind::Time ? "aAbBcdHIjmMpSUwWxXyYzZ" : allUnits))
        throw std::runtime_error("Format specifier " + std::string(name) +
                                 " contains invalid characters.");
    return {known->kind, std::string(name), std::string(format.empty() ? known->format : format)};
}
