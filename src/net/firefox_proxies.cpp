#include "net/firefox_proxies.h"

#include <map>
#include <optional>

#include "config/ini_file_config_db.h"
#include "host/files.h"
#include "log/log.h"
#include "platform/file.h"
#include "text/strings.h"

namespace net {
namespace {

struct FirefoxProfile {
    std::string name, path;

    std::string prefsFile() const { return path + "/prefs.js"; }
    bool hasPrefs() const { return CPath(prefsFile()).isReadable(); }
};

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

std::optional<Preferences> readFirefoxPrefs(const std::string& path, std::string_view prefix) {
    CFile file;
    if (!file.open(path, "rb"))
        return {};
    Preferences preferences;
    bool isOverlong = false;
    char chunk[1024];
    while (file.gets(chunk, sizeof chunk)) {
        std::string_view line(chunk);
        if (!line.empty() && !line.ends_with('\n')) {
            isOverlong = true;
            continue;
        }
        if (std::exchange(isOverlong, false)) {
            LOG(SOCK_PROXY, WARNING) << "Skipping overlong line in Firefox proxy config";
            continue;
        }
        line = trimRight(line);
        if (line.empty() || isComment(line))
            continue;
        const auto preference = parsePreference(line);
        if (!preference)
            LOG(SOCK_PROXY, DBG1) << "Firefox: Unparsed pref: " << line;
        else if (startsWith(preference->first, prefix, false))
            preferences[preference->first] = preference->second;
    }
    return preferences;
}

class ProxyConfigServiceFirefox : public ProxyConfigService {
public:
    explicit ProxyConfigServiceFirefox(FirefoxProfile profile) : m_profile(std::move(profile)) {}

    bool GetProxyConfig(ProxyConfig* config) override {
        auto read = readFirefoxPrefs(m_profile.prefsFile(), "network.proxy.");
        if (!read)
            return false;
        m_preferences = *std::move(read);
        LOG(SOCK_PROXY, INFO) << "Firefox: Read profile: " << m_profile.name;

        const std::string type = preference("type");
        LOG(SOCK_PROXY, DBG1) << "Firefox: Detected proxy type: " << type;
        if (type.empty() || type == "0" || type == "3") {
            LOG(SOCK_PROXY, DBG1) << "Firefox:  DIRECT proxy detected";
        } else if (type == "5") {
            LOG(SOCK_PROXY, DBG1) << "Firefox: Proxy configured to use system settings";
        } else if (type == "4") {
            LOG(SOCK_PROXY, DBG1) << "Firefox:  WPAD proxy detected";
            config->autoDetect = true;
        } else if (type == "2") {
            config->pacUrl = preference("autoconfig_url");
            LOG(SOCK_PROXY, DBG1) << "Firefox:  PAC proxy detected: " << config->pacUrl;
        } else if (type == "1") {
            const std::string proxies = manualProxies();
            LOG(SOCK_PROXY, DBG1) << "Firefox:  Proxy String: " << proxies;
            if (proxies.empty())
                return false;
            config->proxies = SchemeProxies::parse(proxies);
        } else {
            LOG(SOCK_PROXY, INFO) << "Firefox: Unrecognized proxy type: " << type;
            return false;
        }
        return true;
    }

private:
    std::string preference(const std::string& name) const {
        const auto found = m_preferences.find("network.proxy." + name);
        return found == m_preferences.end() ? "" : found->second;
    }
    std::string port(const std::string& kind) const {
        const std::string port = preference(kind + "_port");
        return port == "0" ? "" : port;
    }

    // As SchemeProxies reads them.
    std::string manualProxies() const {
        std::string http = preference("http");
        if (!http.empty() && !port("http").empty())
            http += ":" + port("http");
        LOG(SOCK_PROXY, DBG1) << "Firefox:  HTTP Proxy: " << http;
        const std::string shared = preference("share_proxy_settings");
        if (shared == "true" || shared == "1")
            return http;

        std::string proxies = http.empty() ? "" : "http=" + http;
        const auto add = [&](const std::string& kind, const std::string& prefix) {
            const std::string host = preference(kind);
            if (!host.empty())
                proxies += prefix + host + (port(kind).empty() ? "" : ":" + port(kind));
            return host;
        };
        const std::string https = add("ssl", ";https=");
        LOG(SOCK_PROXY, DBG1) << "Firefox:  HTTPS Proxy: " << https << "[:" << port("ssl") << "]";
        const std::string ftp = add("ftp", ";ftp=");
        LOG(SOCK_PROXY, DBG1) << "Firefox:  FTP Proxy: " << ftp << "[:" << port("ftp") << "]";
        const std::string given = preference("socks_version");
        const std::string version = given.empty() ? "4" : given;
        const std::string socks = add("socks", ";socks=socks" + version + "://");
        LOG(SOCK_PROXY, DBG1) << "Firefox:  SOCKS Proxy: " << socks << version
                              << "[:" << port("socks") << "]";
        return proxies;
    }

    const FirefoxProfile m_profile;
    Preferences m_preferences;
};

}  // namespace

ProxyConfigServices firefoxProxies() {
    const std::string folder = host::folder(host::Folder::Firefox);
    const CPath list = folder + "profiles.ini";
    if (!list.isReadable())
        return {};
    ProxyConfigServices services;
    CINIFileConfigDB profiles(list, {}, false);
    for (const std::string& section : profiles.listSections()) {
        if (!startsWith(section, "Profile", false))
            continue;
        FirefoxProfile profile{profiles.getValue("Name", {}, section),
                               profiles.getValue("Path", {}, section)};
        if (profile.name.empty() || profile.path.empty())
            continue;
        if (profiles.getValue("IsRelative", {}, section) == "1")
            profile.path.insert(0, folder);
        if (profile.hasPrefs())
            services.push_back(std::make_shared<ProxyConfigServiceFirefox>(std::move(profile)));
    }
    return services;
}

}  // namespace net
