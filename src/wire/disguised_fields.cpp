#include "wire/disguised_fields.h"

#include <algorithm>
#include <array>

#include "log/log.h"
#include "text/escaped_text.h"
#include "text/strings.h"

namespace wire {
namespace {

using CharTable = std::array<char, 256>;

// What stands for each character. The appliance, the session client and whoever writes the
// parameters of a deployment have the same table, so it can't change. As upper and lower case get
// mixed up on the way, capitals become control characters; small letters, digits and punctuation
// trade places. Control characters are lost.
constexpr CharTable disguise = [] {
    CharTable table{};
    for (int c = 0; c < 256; ++c)
        table[c] = char(c == '\t' || c == ' ' || c >= 0x7F ? c : 0);

    int control = 1;
    for (char capital = 'A'; capital <= 'Z'; ++capital) {
        table[capital] = char(control++);
        if (control == '\t')
            control = 0x0E;  // white space may be trimmed
    }

    std::array<char, 68> others{};
    size_t count = 0;
    for (char c = '!'; c <= '~'; ++c) {
        if (c < 'A' || c > 'Z')
            others[count++] = c;
    }
    for (size_t i = 0; i < others.size(); ++i)
        table[others[i]] = others[(i + others.size() / 2) % others.size()];

    std::ranges::replace(table, '\0', table['?']);
    return table;
}();

constexpr CharTable original = [] {
    CharTable table{};
    for (int c = 0; c < 256; ++c)
        table[uint8_t(disguise[c])] = char(c);
    return table;
}();

std::string exchange(std::string text, const CharTable& table) {
    std::ranges::transform(text, text.begin(), [&](char c) { return table[uint8_t(c)]; });
    return text;
}

}  // namespace

std::string disguiseFields(const Fields& fields) {
    return exchange(mapToEscapedText(fields), disguise);
}

std::optional<Fields> readDisguisedFields(std::string_view text, const DisguisedFormat& format) {
    LOG(COM_INSTALLER, DBG1) << "deserializing " << format.typeName;
    if (text.size() < format.shortest) {
        LOG(COM_INSTALLER, ERROR) << "Length of ser was not long enough -- " << text.size();
        return std::nullopt;
    }
    if (text[0] != '1') {
        LOG(COM_INSTALLER, ERROR) << "unrecognized version: '" << text[0] << "'";
        return std::nullopt;
    }

    text.remove_prefix(format.headerSize);
    const std::string disguised = toLower(std::string(text.substr(0, text.find('\0'))));
    Fields fields = escapedTextToMap(exchange(disguised, original));
    if (!fields.contains("k")) {
        LOG(COM_INSTALLER, ERROR) << "could not parse all fields from " << format.logName;
        return std::nullopt;
    }
    return fields;
}

}  // namespace wire
