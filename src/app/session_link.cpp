#include "app/session_link.h"

#include <algorithm>
#include <stdexcept>

#include "config/site_settings.h"
#include "host/shell/shortcuts.h"
#include "log/log.h"
#include "nls/text.h"
#include "platform/folders.h"
#include "socket/http_text.h"
#include "text/strings.h"
#include "text/uri.h"

namespace {

constexpr auto startInfoKey = "supportSessionStartInfo";

// In lower case, as the letters' case means nothing in links.
std::string urlSchemeName() {
    std::string company = toLower(getSiteSetting("COMPANY"));
    std::ranges::replace(company, '_', '-');  // no scheme may have one
    return "harlen-" + company;
}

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

void logFailure(host::ErrorCode error) {
    if (error)
        LOG(HARLEN_CLIENT, ERROR) << "URL Handlers -- " << host::errorText(error);
}

}  // namespace

std::optional<std::string> dharl::startInfoOf(std::string_view text) {
    // Some browsers hand it over in quotes.
    if (text.size() >= 3 && text.starts_with('"') && text.ends_with('"'))
        text = text.substr(1, text.size() - 2);
    // Desktops decode what they think is safe to show, such as blanks and umlauts.
    const net::uri link(urlEncode(text, ":/?#[]@!$&'()*+,;=%"));
    const auto pairs = link.queryPairs();
    if (link.scheme != urlSchemeName()) {
        LOG(HARLEN_CLIENT, ERROR) << "launchSessionFromURL called with bad URL [" << loggable(link)
                                  << "]";
        return {};
    }
    const auto found = std::ranges::find(pairs, startInfoKey, &decltype(pairs)::value_type::first);
    return found == pairs.end() ? "" : found->second;
}

void setup_url_associations(bool machineWide) {
    TRACE(HARLEN_CLIENT, DBG1, "setup_url_associations");
    const std::string scheme = urlSchemeName();
    LOG(HARLEN_CLIENT, DBG1) << "Setting up URL Handlers [" << machineWide << "] [" << scheme
                             << "]";
    LOG(HARLEN_CLIENT, INFO) << "Defining URL Handler to " << scheme;
    logFailure(host::registerUrlScheme(scheme, TR("#PRODUCT"),
                                       {CEnvironment::GetExePath().path(), "--launch-session"},
                                       machineWide));
}

void cleanup_url_associations(bool machineWide) {
    TRACE(HARLEN_CLIENT, DBG1, "cleanup_url_associations");
    const std::string scheme = urlSchemeName();
    LOG(HARLEN_CLIENT, DBG1) << "Cleaning up URL Handlers [" << machineWide << "] [" << scheme
                             << "]";
    LOG(HARLEN_CLIENT, INFO) << "Deleting URL Handler from " << scheme;
    logFailure(host::removeUrlScheme(scheme, machineWide));
}
