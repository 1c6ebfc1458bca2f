#include <map>
#include <optional>

#include "config/ini_file_config_db.h"
#include "host/files.h"
#include "log/log.h"
#include "net/proxy_config.h"
#include "text/strings.h"

namespace net {
namespace {

using Preferences = std::map<std::string, std::string>;

// The name and the value of a line like `user_pref("name", "value");`.
std::optional<Preferences::value_type> parsePreference(std::string_view line) {
    constexpr std::string_view start = "user_pref(\"";
    if (!line.starts_with(start))
        return {};
    line.remove_prefix(start.size());
    const size_t quote = line.find('"');
    if (quote == 0 || quote == line.npos)
        return {};
    const std::string_view name = line.substr(0, quote);
    line.remove_prefix(quote + 1);
    if (!line.starts_with(','))
        return {};
    std::string_view value = trimLeft(line.substr(1));
    value = value.substr(0, value.find(')'));
    if (value.empty())
        return {};
    if (value.size() > 1 && value.starts_with('"'))
        value = value.substr(1, value.size() - 2);
    return Preferences::value_type(name, value);
}

bool isComment(std::string_view line) {
    return line.starts_with('#') || line.starts_with("/*") || line.starts_with(" *");
}

// Those about proxies, by what follows "network.proxy." in their names.
std::optional<Preferences> readFirefoxPrefs(const std::string& path) {
    constexpr std::string_view prefix = "network.proxy.";
    constexpr size_t longestLine = 1022;
    const auto text = host::readFile(path);
    if (!text)
        return {};
    std::vector<std::string> lines = splitAny(*text, "\n");
    lines.pop_back();  // one without an end isn't complete yet
    Preferences preferences;
    for (const std::string& whole : lines) {
        if (whole.size() > longestLine) {
            LOG(SOCK_PROXY, WARNING) << "Skipping overlong line in Firefox proxy config";
            continue;
        }
        const std::string_view line = trimRight(whole);
        if (line.empty() || isComment(line))
            continue;
        const auto preference = parsePreference(line);
        if (!preference)
            LOG(SOCK_PROXY, DBG1) << "Firefox: Unparsed pref: " << withoutUser(line);
        else if (preference->first.starts_with(prefix))
            preferences[preference->first.substr(prefix.size())] = preference->second;
    }
    return preferences;
}

// As SchemeProxies reads them.
std::string manualProxies(Preferences& preferences) {
    const auto port = [&](const std::string& kind) {
        const std::string text = preferences[kind + "_port"];
        return text == "0" ? "" : text;
    };
    // With the port, if there is one.
    const auto proxy = [&](const std::string& kind) {
        const std::string host = preferences[kind];
        return host.empty() || port(kind).empty() ? host : host + ":" + port(kind);
    };

    const std::string http = proxy("http");
    LOG(SOCK_PROXY, DBG1) << "Firefox:  HTTP Proxy: " << withoutUser(http);
    const std::string shared = preferences["share_proxy_settings"];
    if (shared == "true" || shared == "1")
        return http;

    std::string proxies = http.empty() ? "" : "http=" + http;
    const std::string given = preferences["socks_version"];
    const std::string version = given.empty() ? "4" : given;
    const struct {
        const char *kind, *name;
        std::string version, prefix;
    } others[] = {
        {"ssl", "HTTPS", "", ";https="},
        {"ftp", "FTP", "", ";ftp="},
        {"socks", "SOCKS", version, ";socks=socks" + version + "://"},
    };
    for (const auto& other : others) {
        LOG(SOCK_PROXY, DBG1) << "Firefox:  " << other.name
                              << " Proxy: " << withoutUser(preferences[other.kind]) << other.version
                              << "[:" << port(other.kind) << "]";
        if (const std::string text = proxy(other.kind); !text.empty())
            proxies += other.prefix + text;
    }
    return proxies;
}

ProxyConfig configOf(Preferences& preferences) {
    ProxyConfig config;
    const std::string type = preferences["type"];
    LOG(SOCK_PROXY, DBG1) << "Firefox: Detected proxy type: " << type;
    if (type.empty() || type == "0" || type == "3") {
        LOG(SOCK_PROXY, DBG1) << "Firefox:  DIRECT proxy detected";
    } else if (type == "5") {
        LOG(SOCK_PROXY, DBG1) << "Firefox: Proxy configured to use system settings";
    } else if (type == "4") {
        LOG(SOCK_PROXY, DBG1) << "Firefox:  WPAD proxy detected";
        config.autoDetect = true;
    } else if (type == "2") {
        config.pacUrl = preferences["autoconfig_url"];
        LOG(SOCK_PROXY, DBG1) << "Firefox:  PAC proxy detected: " << withoutUser(config.pacUrl);
    } else if (type == "1") {
        const std::string proxies = manualProxies(preferences);
        LOG(SOCK_PROXY, DBG1) << "Firefox:  Proxy String: " << withoutUser(proxies);
        config.proxies = SchemeProxies::parse(proxies);
    } else {
        LOG(SOCK_PROXY, INFO) << "Firefox: Unrecognized proxy type: " << type;
    }
    return config;
}

void addProfilesIn(const std::string& folder, std::vector<ProxyConfig>& configs) {
    const CPath list = folder + "profiles.ini";
    if (!list.isReadable())
        return;
    CINIFileConfigDB profiles(list, {}, false);
    for (const std::string& section : profiles.listSections()) {
        if (!startsWith(section, "Profile", false))
            continue;
        const std::string name = profiles.getValue("Name", {}, section);
        const std::string path = profiles.getValue("Path", {}, section);
        if (name.empty() || path.empty())
            continue;
        const bool isRelative = profiles.getValue("IsRelative", {}, section) == "1";
        if (auto preferences = readFirefoxPrefs((isRelative ? folder : "") + path + "/prefs.js")) {
            LOG(SOCK_PROXY, INFO) << "Firefox: Read profile: " << name;
            configs.push_back(configOf(*preferences));
        }
    }
}

}  // namespace

std::vector<ProxyConfig> firefoxProxies() {
    std::vector<ProxyConfig> configs;
    addProfilesIn(host::folder(host::Folder::Firefox), configs);
    // Who is new to Firefox has them here.
    addProfilesIn(host::folder(host::Folder::Home) + ".config/mozilla/firefox/", configs);
    return configs;
}

}  // namespace net
