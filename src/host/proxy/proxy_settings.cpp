#include "host/proxy/proxy_settings.h"

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>
#include <cstdlib>
#include <ranges>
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

// What people write behind "NAME=", without the quotes around it and a remark behind it. Passwords
// have "#" and blanks, too.
std::string_view plainValue(std::string_view text) {
    if (const std::string_view quoted = trim(text); quoted.find_first_of("\"'") == 0)
        return quoted.substr(1, quoted.find(quoted[0], 1) - 1);
    return trim(text.substr(0, std::min(text.find(" #"), text.find("\t#"))));
}

// The variables that the machine's administrators have set, as they stand now, with their
// passwords.
struct MachineVariables {
    Result<std::string> file = readFile(systemPath("/etc/environment"));

    MachineVariables() {
        if (file)
            boost::replace_all(*file, R"(\\)", R"(\)");  // systemd wants it twice
    }
    ~MachineVariables() {
        if (file)
            wipe(file->data(), file->capacity());
    }

    std::string_view inFile(const std::string& name, bool isExact = false) const {
        const std::string_view text = file ? std::string_view(*file) : "";
        std::string_view value;
        for (const auto part : std::views::split(text, '\n')) {
            std::string_view line = trimLeft({part.begin(), part.end()});
            if (line.starts_with("export "))
                line = trimLeft(line.substr(7));
            if (startsWith(line, name + "=", isExact))
                value = plainValue(line.substr(name.size() + 1));
        }
        return value;
    }

    // The best one first, or none. Services keep for months what they were started with, while a
    // user may have reasons for her own.
    std::vector<std::string_view> valuesOf(const std::string& name) const {
        const char* own = getenv(name.c_str());
        own = own ? own : getenv(toUpper(name).c_str());
        std::vector values = {inFile(name), plainValue(own ? own : "")};
        if (geteuid() != 0)
            std::ranges::reverse(values);
        std::erase(values, "");
        return values;
    }
    std::string_view valueOf(const std::string& name) const {
        const auto values = valuesOf(name);
        return values.empty() ? "" : values[0];
    }
};

// What a variable says: "http://user:password@proxy:80/", or less. People also write an "@" that
// belongs to the password as it is.
ProxyUser proxyIn(std::string_view url) {
    if (url.ends_with('/'))
        url.remove_suffix(1);
    const size_t scheme = url.find("://"), user = scheme == url.npos ? 0 : scheme + 3;
    const size_t at = url.rfind('@');
    if (at == url.npos || at < user) {
        // A quote or " #" in a password has ended the value there. Logs show what is no port.
        const size_t colon = url.substr(user).starts_with('[') ? url.npos : url.find(':', user);
        const size_t port = std::min(colon, url.size()) + 1;
        return {url.find_first_not_of("0123456789", port) == url.npos
                    ? std::string(url)
                    : std::string(url.substr(0, port)) + "?"};
    }
    const size_t colon = url.find(':', user);
    const std::string_view words = url.substr(0, at);
    return {std::string(url.substr(0, user)).append(url.substr(at + 1)),
            decoded(words.substr(user, colon - user)),
            colon < at ? decoded(words.substr(colon + 1)) : ""};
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
    const MachineVariables variables;
    for (const std::string scheme : {"http", "https"}) {
        const std::string proxy = proxyIn(variables.valueOf(scheme + "_proxy")).proxy;
        if (!proxy.empty())
            settings.proxy += (settings.proxy.empty() ? "" : ";") + scheme + "=" + proxy;
    }
    settings.bypass = bypassOf(std::string(variables.valueOf("no_proxy")), ", ");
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
    const MachineVariables variables;
    std::vector<ProxyUser> users;
    for (const char* const name : {"https_proxy", "http_proxy"})
        std::ranges::transform(variables.valuesOf(name), std::back_inserter(users), proxyIn);
    std::erase_if(users, [](const ProxyUser& user) { return user.password.empty(); });
    return users;
}

std::map<std::string, std::string> machineVariables() {
    const MachineVariables machine;
    std::map<std::string, std::string> variables;
    for (const std::string name : {"http_proxy", "https_proxy", "no_proxy"}) {
        const std::string_view value = machine.valueOf(name);
        if (value.empty())
            continue;
        variables[name] = value;
        const std::string capitals = toUpper(name);
        if (getenv(capitals.c_str()) || !machine.inFile(capitals, true).empty())
            variables[capitals] = value;
    }
    return variables;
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
