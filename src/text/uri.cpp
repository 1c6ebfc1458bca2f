#include "text/uri.h"

#include <algorithm>

#include "text/hex.h"
#include "text/strings.h"
#include "text/token.h"

namespace net {
namespace {

class UriCategory : public std::error_category {
    const char* name() const noexcept override { return "uri"; }
    std::string message(int code) const override {
        switch (uri_error(code)) {
            case uri_error::invalid_syntax:
                return "Unable to parse URI string.";
            case uri_error::not_enough_input:
                return "Percent decoding: Not enough input.";
            case uri_error::non_hex_input:
                return "Percent decoding: Non-hex input.";
        }
        return "Unknown URI error.";
    }
};

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}
bool isLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Whether a part holds nothing but percent-encoded bytes, the characters that may stand
// anywhere, and `more`.
bool consistsOf(std::string_view part, std::string_view more) {
    for (size_t i = 0; i < part.size(); ++i) {
        const char c = part[i];
        if (!isLetter(c) && !isDigit(c) &&
            std::string_view("-._~!$&'()*+,;=").find(c) == std::string_view::npos &&
            more.find(c) == more.npos &&
            !(c == '%' && i + 2 < part.size() && fromHex(part.substr(i + 1, 2))))
            return false;
    }
    return true;
}

bool isScheme(std::string_view text) {
    return !text.empty() && isLetter(text[0]) && std::ranges::all_of(text, [](char c) {
        return isLetter(c) || isDigit(c) || c == '+' || c == '-' || c == '.';
    });
}

bool isHost(std::string_view text) {
    if (text.starts_with('['))
        return text.size() > 2 && text.ends_with(']') &&
               consistsOf(text.substr(1, text.size() - 2), ":");
    return consistsOf(text, "");
}

// Cuts the text before the first `mark` and gives what stood behind it.
std::optional<std::string> cutAt(std::string_view& text, char mark) {
    const size_t at = text.find(mark);
    if (at == text.npos)
        return {};
    std::string behind(text.substr(at + 1));
    text = text.substr(0, at);
    return behind;
}

std::string percentDecoded(std::string_view text) {
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            decoded += text[i];
            continue;
        }
        if (text.size() - i < 3)
            throw percent_decoding_error(uri_error::not_enough_input);
        const auto byte = fromHex(text.substr(i + 1, 2));
        if (!byte)
            throw percent_decoding_error(uri_error::non_hex_input);
        decoded += *byte;
        i += 2;
    }
    return decoded;
}

}  // namespace

const std::error_category& uri_category() {
    static const UriCategory& category = *new UriCategory;
    return category;
}

uri_syntax_error::uri_syntax_error()
    : std::system_error(int(uri_error::invalid_syntax), uri_category()) {}

percent_decoding_error::percent_decoding_error(uri_error error)
    : std::system_error(int(error), uri_category()) {}

uri::uri(std::string_view text) {
    fragment = cutAt(text, '#');
    query = cutAt(text, '?');

    const size_t colon = text.find(':');
    if (colon == text.npos)
        throw uri_syntax_error();
    scheme = toLower(std::string(text.substr(0, colon)));
    text.remove_prefix(colon + 1);

    if (text.starts_with("//")) {
        text.remove_prefix(2);
        std::string_view authority = text.substr(0, text.find('/'));
        text.remove_prefix(authority.size());
        if (const size_t at = authority.find('@'); at != authority.npos) {
            userInfo = authority.substr(0, at);
            authority.remove_prefix(at + 1);
        }
        // A colon inside the brackets belongs to the address.
        const size_t colonOfPort = authority.rfind(':');
        if (colonOfPort != authority.npos && authority.find(']', colonOfPort) == authority.npos) {
            port = authority.substr(colonOfPort + 1);
            authority = authority.substr(0, colonOfPort);
        }
        host = authority;
    }
    path = text;

    // Bad percent-encoding in the query is for queryPairs() to report.
    if (!isScheme(scheme) || !consistsOf(userInfo.value_or(""), ":") ||
        !isHost(host.value_or("")) || !std::ranges::all_of(port.value_or(""), isDigit) ||
        !consistsOf(path, ":@/") || !consistsOf(query.value_or(""), ":@/?%") ||
        !consistsOf(fragment.value_or(""), ":@/?"))
        throw uri_syntax_error();
}

std::vector<std::pair<std::string, std::string>> uri::queryPairs() const {
    std::vector<std::pair<std::string, std::string>> pairs;
    std::string_view rest = query ? std::string_view(*query) : "";
    while (!rest.empty()) {
        std::string_view key = popToken(rest, '&');
        if (key.empty())
            continue;
        const std::string value = cutAt(key, '=').value_or("");
        pairs.emplace_back(percentDecoded(key), percentDecoded(value));
    }
    return pairs;
}

}  // namespace net
