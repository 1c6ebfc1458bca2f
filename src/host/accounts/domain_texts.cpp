#include "host/accounts/domain_texts.h"

#include <resolv.h>

#include <cstring>

#include "text/hex.h"
#include "text/strings.h"

namespace host::domain {

std::string escaped(std::string_view text) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i)
        result += "\\" + toHex(text.substr(i, 1));
    return result;
}

std::string guidText(std::string_view bytes) {
    if (bytes.size() != 16)
        return {};
    constexpr int order[] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};
    std::string text = "{";
    for (size_t i = 0; i < bytes.size(); ++i)
        text +=
            (i == 4 || i == 6 || i == 8 || i == 10 ? "-" : "") + toHex(bytes.substr(order[i], 1));
    return text + "}";
}

std::string sidText(std::string_view bytes) {
    if (bytes.size() < 8 || bytes.size() != 8 + 4 * size_t(bytes[1]))
        return {};
    std::string text = "S-1-" + std::to_string(int(bytes[7]));
    for (size_t at = 8; at < bytes.size(); at += 4) {
        uint32_t part;
        memcpy(&part, &bytes[at], sizeof part);
        text += "-" + std::to_string(part);
    }
    return text;
}

std::string dnsNameOf(std::string_view distinguishedName) {
    std::vector<std::string> labels;
    for (const std::string& part : splitAny(distinguishedName, ","))
        if (startsWith(part, "DC=", false))
            labels.push_back(part.substr(3));
    return joinStrings(labels, ".");
}

std::string partOf(std::string_view distinguishedName, size_t index) {
    const auto parts = splitAny(distinguishedName, ",");
    return index < parts.size() ? parts[index].substr(parts[index].find('=') + 1) : "";
}

// Behind some numbers stand eight names in the form of DNS. The last two are the sites of the
// server and of who has asked.
std::string siteIn(std::string_view netlogon) {
    const auto* const start = reinterpret_cast<const unsigned char*>(netlogon.data());
    std::string site;
    size_t at = 24;
    for (int i = 0; i < 8 && at < netlogon.size(); ++i) {
        char name[NS_MAXDNAME];
        const int size = dn_expand(start, start + netlogon.size(), start + at, name, sizeof name);
        if (size < 0)
            break;
        at += size_t(size);
        if (i >= 6 && *name)
            site = name;
    }
    return site;
}

}  // namespace host::domain
