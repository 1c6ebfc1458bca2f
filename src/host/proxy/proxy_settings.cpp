#include "host/proxy/proxy_settings.h"

#include <cstdlib>
#include <sstream>

#include "host/files.h"
#include "host/proxy/dhcp_lease.h"
#include "host/registry.h"
#include "host/root.h"
#include "host/secure_memory.h"
#include "text/hex.h"
#include "text/strings.h"

namespace host {

namespace {

const char* const settingsKey = R"(Software\Microsoft\Windows\CurrentVersion\Internet Settings)";

std::string variable(const std::string& name) {
    const char* value = getenv(name.c_str());
    return value ? value : "";
}

// Where in "http://user:password@proxy:80" the user begins, and the proxy. People also write an "@"
// that belongs to the password as it is.
std::pair<size_t, size_t> placesIn(const std::string& url) {
    const size_t scheme = url.find("://"), at = url.rfind('@');
    const size_t user = scheme == url.npos ? 0 : scheme + 3;
    return {user, at == url.npos || at < user ? user : at + 1};
}

// Only the address of the proxy, with the scheme.
std::string serverOf(std::string url) {
    if (url.ends_with('/'))
        url.pop_back();
    const auto [user, proxy] = placesIn(url);
    return url.erase(user, proxy - user);
}

// "%40" is "@". A "%" that begins nothing of the kind stands for itself.
std::string decoded(std::string_view text) {
    std::string bytes;
    bytes.reserve(text.size());  // so that a password never moves and leaves a copy
    while (!text.empty()) {
        const auto byte =
            text[0] == '%' && text.size() > 2 ? fromHex(text.substr(1, 2)) : std::nullopt;
        bytes += byte ? (*byte)[0] : text[0];
        text.remove_prefix(byte ? 3 : 1);
    }
    return bytes;
}

}  // namespace

Result<ProxySettings> userProxySettings() {
    const auto key = RegistryKey::open(Hive::CurrentUser, settingsKey, Open::Read);
    if (!key)
        return key.code() == Error::NotFound ? Result(ProxySettings()) : Failure{key.code()};
    const auto read = [&](const char* name) {
        const auto value = key->value(name);
        return value ? value->text : "";
    };
    return ProxySettings{read("AutoDetect") == "1", read("AutoConfigURL"),
                         read("ProxyEnable") == "1" ? read("ProxyServer") : "",
                         read("ProxyOverride")};
}

Result<ProxySettings> machineProxySettings() {
    ProxySettings settings;
    if (const auto key = RegistryKey::open(Hive::LocalMachine, settingsKey, Open::Read)) {
        if (const auto url = key->value("AutoConfigURL"))
            settings.pacUrl = url->text;
    }
    for (const std::string scheme : {"http", "https"}) {
        const std::string url = variable(scheme + "_proxy");
        if (!url.empty())
            settings.proxy += (settings.proxy.empty() ? "" : ";") + scheme + "=" + serverOf(url);
    }
    settings.bypass = bypassOf(variable("no_proxy"), ", ");
    return settings;
}

std::string bypassOf(const std::string& text, const char* separators) {
    std::string bypass;
    for (const std::string& host : splitAny(text, separators)) {
        if (!host.empty())
            bypass += (bypass.empty() ? "" : ";") + std::string(host[0] == '.' ? "*" : "") + host;
    }
    return bypass;
}

std::vector<ProxyUser> machineProxyUsers() {
    std::vector<ProxyUser> users;
    for (const char* const name : {"https_proxy", "http_proxy"}) {
        std::string url = variable(name);
        const auto [user, proxy] = placesIn(url);
        const size_t colon = url.find(':', user);
        if (colon < proxy && proxy - colon > 2)
            users.push_back({serverOf(url),
                             decoded(std::string_view(url).substr(user, colon - user)),
                             decoded(std::string_view(url).substr(colon + 1, proxy - colon - 2))});
        wipe(url.data(), url.size());
    }
    return users;
}

std::vector<std::string> pacCandidates() {
    std::vector<std::string> urls = leasedPacUrls();
    const auto leased = urls.size();
    const auto resolver = readFile(systemPath("/etc/resolv.conf"));
    std::istringstream lines(resolver ? *resolver : "");
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string word;
        words >> word;
        if (word != "search" && word != "domain")
            continue;
        urls.resize(leased);  // the last such line counts
        while (words >> word) {
            if (word != "." && word != "local")  // there any neighbour may answer
                urls.push_back("http://wpad." + word + "/wpad.dat");
        }
    }
    return urls;
}

}  // namespace host
