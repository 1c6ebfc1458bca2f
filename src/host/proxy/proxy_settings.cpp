#include "host/proxy/proxy_settings.h"

#include <sstream>

#include "host/files.h"
#include "host/proxy/dhcp_lease.h"
#include "host/registry.h"
#include "host/root.h"
#include "text/hex.h"
#include "text/strings.h"

namespace host {

namespace {

const char* const settingsKey = R"(Software\Microsoft\Windows\CurrentVersion\Internet Settings)";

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

// What a variable says: "http://user:password@proxy:80/", or less. People also write an "@" that
// belongs to the password as it is.
ProxyUser proxyIn(const std::string& name) {
    std::string url = fromEnvironment(name.c_str());
    if (url.ends_with('/'))
        url.pop_back();
    const size_t scheme = url.find("://"), user = scheme == url.npos ? 0 : scheme + 3;
    const size_t at = url.rfind('@');
    if (at == url.npos || at < user)
        return {url};
    const size_t colon = url.find(':', user);
    const std::string_view words = std::string_view(url).substr(0, at);
    ProxyUser proxy{url.substr(0, user) + url.substr(at + 1),
                    decoded(words.substr(user, colon - user)),
                    colon < at ? decoded(words.substr(colon + 1)) : ""};
    wipe(url.data(), url.size());
    return proxy;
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
        const std::string proxy = proxyIn(scheme + "_proxy").proxy;
        if (!proxy.empty())
            settings.proxy += (settings.proxy.empty() ? "" : ";") + scheme + "=" + proxy;
    }
    settings.bypass = bypassOf(fromEnvironment("no_proxy"), ", ");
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
    std::vector<ProxyUser> users = {proxyIn("https_proxy"), proxyIn("http_proxy")};
    std::erase_if(users, [](const ProxyUser& user) { return user.password.empty(); });
    return users;
}

std::vector<std::string> pacCandidates() {
    std::vector<std::string> urls = leasedPacUrls();
    const auto leased = urls.size();
    for (const std::string& line : linesOf(systemPath("/etc/resolv.conf"))) {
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
