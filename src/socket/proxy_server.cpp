#include "socket/proxy_server.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

#include "log/log.h"
#include "socket/http_text.h"
#include "text/strings.h"

namespace net {
namespace {

struct Kind {
    ProxyServer::Scheme scheme;
    std::string_view pacWord;
    std::string_view uriWord;
    uint16_t port;
};

constexpr Kind kinds[] = {
    {ProxyServer::Direct, "DIRECT", "direct", 0},
    {ProxyServer::Http, "PROXY", "http", 80},
    {ProxyServer::Socks4, "SOCKS", "socks4", 1080},
    {ProxyServer::Socks5, "SOCKS5", "socks5", 1080},
    // Read, but never written.
    {ProxyServer::Socks4, "SOCKS4", "socks", 1080},
};

const Kind* findKind(ProxyServer::Scheme scheme) {
    const auto* kind = std::ranges::find(kinds, scheme, &Kind::scheme);
    return kind == std::end(kinds) ? nullptr : kind;
}

ProxyServer::Scheme schemeOf(std::string_view word, std::string_view Kind::* column) {
    for (const Kind& kind : kinds) {
        if (equalsIgnoreCase(kind.*column, word))
            return kind.scheme;
    }
    return ProxyServer::Invalid;
}

std::string_view trimBlanks(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

ProxyServer fromHostPort(ProxyServer::Scheme scheme, std::string_view text) {
    text = trimBlanks(text);
    text.remove_prefix(text.rfind('@') + 1);  // a user doesn't belong here, but people write him
    if (scheme == ProxyServer::Invalid)
        return {};
    if (scheme == ProxyServer::Direct) {
        if (text.empty())
            return {scheme, {}};
        LOG(SOCK_PROXY, ERROR) << "Unexpected trailing characters for DIRECT: "
                               << loggableText(text);
        return {};
    }

    try {
        if (const auto split = splitHostPort(text)) {
            const int port = split->port < 0 ? findKind(scheme)->port : split->port;
            return {scheme, HostPortPair(split->host, uint16_t(port))};
        }
    } catch (const std::runtime_error&) {
        // The host can't exist.
    }
    LOG(SOCK_PROXY, ERROR) << "Unable to parse host and port from " << loggableText(text);
    return {};
}

}  // namespace

ProxyServer ProxyServer::FromString(std::string_view text, Scheme defaultScheme) {
    text = trimBlanks(text);
    const size_t colon = text.find(':');
    if (colon == text.npos || text.substr(colon + 1, 2) != "//")
        return fromHostPort(defaultScheme, text);

    const std::string_view word = text.substr(0, colon);
    const Scheme scheme = schemeOf(word, &Kind::uriWord);
    if (scheme == Invalid)
        LOG(SOCK_PROXY, ERROR) << "Unrecognized URI scheme: " << loggableText(word);
    return fromHostPort(scheme, text.substr(colon + 3));
}

ProxyServer ProxyServer::FromPacString(std::string_view text) {
    text = trimBlanks(text);
    const std::string_view word = text.substr(0, text.find_first_of(" \t"));
    const Scheme scheme = schemeOf(word, &Kind::pacWord);
    if (scheme == Invalid)
        LOG(SOCK_PROXY, ERROR) << "Unrecognized scheme: " << withoutUser(word);
    return fromHostPort(scheme, text.substr(word.size()));
}

std::string ProxyServer::ToURI() const {
    const Kind* kind = findKind(scheme);
    if (!kind) {
        LOG(SOCK_PROXY, ERROR) << "Cannot convert invalid proxy to URI";
        return {};
    }
    if (scheme == Http)
        return hostPort.ToString();
    return std::string(kind->uriWord) + "://" + (scheme == Direct ? "" : hostPort.ToString());
}

std::string ProxyServer::ToPacString() const {
    const Kind* kind = findKind(scheme);
    if (!kind) {
        LOG(SOCK_PROXY, ERROR) << "Cannot convert invalid proxy to PAC";
        return {};
    }
    return std::string(kind->pacWord) + (scheme == Direct ? "" : " " + hostPort.ToString());
}

std::string withoutUser(std::string_view text) {
    const size_t at = text.rfind('@');
    const std::string_view secret = at == text.npos ? "" : "****";
    return std::string(secret).append(loggableText(text.substr(secret.empty() ? 0 : at)));
}

bool ProxyServer::operator<(const ProxyServer& other) const {
    if (scheme == Direct && other.scheme == Direct)
        return false;
    const auto key = [](const ProxyServer& proxy) {
        return std::tuple(proxy.scheme, std::string_view(proxy.hostPort.host()),
                          proxy.hostPort.port());
    };
    return key(*this) < key(other);
}

}  // namespace net
