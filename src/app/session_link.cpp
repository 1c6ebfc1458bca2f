#include "app/session_link.h"

#include <algorithm>
#include <stdexcept>

#include "config/site_settings.h"
#include "log/log.h"
#include "socket/http_text.h"
#include "text/strings.h"
#include "text/uri.h"

namespace {

constexpr auto startInfoKey = "supportSessionStartInfo";

bool isDefaultPort(const std::string& scheme, int port) {
    return port == 0 || (scheme == "http" && port == 80) || (scheme == "https" && port == 443);
}

// Without what may be secret.
std::string loggable(const net::uri& link) {
    std::string text = link.scheme + ":";
    if (link.host && !link.host->empty()) {
        text += "//" + urlEncode(*link.host, "[:]");
        const int port = stringToInt(link.port.value_or(""));
        if (!isDefaultPort(link.scheme, port))
            text += ":" + std::to_string(port);
    }
    text += urlEncode(link.path, "/@%;=");
    char separator = '?';
    for (const auto& [key, value] : link.queryPairs()) {
        if (key.empty())
            throw std::runtime_error("query string key was empty");
        text += separator + urlEncode(key, "/?") + "=" +
                (key == startInfoKey ? "hidden" : urlEncode(value, "/?"));
        separator = '&';
    }
    if (link.fragment && !link.fragment->empty())
        text += "#" + urlEncode(*link.fragment, "/@&;=%");
    return text;
}

}  // namespace

std::string dharl::urlSchemeName() {
    std::string company = toLower(getSiteSetting("COMPANY"));
    std::ranges::replace(company, '_', '-');  // no scheme may have one
    return "harlen-" + company;
}

std::optional<std::string> dharl::startInfoOf(std::string_view text) {
    // Some browsers hand it over in quotes.
    if (text.size() >= 3 && text.starts_with('"') && text.ends_with('"'))
        text = text.substr(1, text.size() - 2);
    const net::uri link(text);
    const auto pairs = link.queryPairs();
    if (link.scheme != urlSchemeName()) {
        LOG(HARLEN_CLIENT, ERROR) << "launchSessionFromURL called with bad URL [" << loggable(link)
                                  << "]";
        return {};
    }
    const auto found = std::ranges::find(pairs, startInfoKey, &decltype(pairs)::value_type::first);
    return found == pairs.end() ? "" : found->second;
}
