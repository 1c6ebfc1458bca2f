#include "host/proxy/desktop_proxies.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "host/files.h"
#include "host/proxy/dconf.h"
#include "host/root.h"
#include "text/strings.h"

namespace host {
namespace {

constexpr size_t largestDatabase = 4 << 20, largestText = 64 << 10;
constexpr const char* schemes[] = {"http", "https", "ftp", "socks"};

// What the user has set, and what an administrator has for all. The profile names their databases:
// the first that knows a key counts, but none before the last that locks it.
std::map<std::string, std::string> dconfValues(const std::string& configuration,
                                               const std::string& prefix) {
    const std::string folder = systemPath("/etc/dconf/");
    std::vector<std::string> sources = linesOf(folder + "profile/user");
    if (sources.empty())
        sources = {"user-db:user"};
    std::map<std::string, std::string> values, locks;
    for (const std::string& line : sources | std::views::reverse) {
        const std::string source(trim(line.substr(0, line.find('#'))));
        const std::string name = source.substr(source.find(':') + 1);
        const bool isOwn = source.starts_with("user-db:");
        if (!isOwn && !source.starts_with("system-db:"))
            continue;
        const auto file = readFile((isOwn ? configuration + "dconf/" : folder + "db/") + name, 0,
                                   largestDatabase);
        const std::string database = file ? *file : "";
        for (const auto& [key, value] : readDconf(database, prefix))
            if (!locks.contains(key))
                values[key] = value;
        if (!isOwn)
            locks.merge(locksInDconf(database, prefix));
    }
    return values;
}

ProxySettings gnomeSettings(const std::string& configuration) {
    const std::string root = "/system/proxy/";
    const auto values = dconfValues(configuration, root);
    const auto get = [&](const std::string& name, const char* fallback = "") {
        const auto found = values.find(root + name);
        return found == values.end() ? fallback : found->second;
    };
    ProxySettings settings;
    if (get("mode") == "auto") {
        settings.pacUrl = get("autoconfig-url");
        settings.autoDetect = settings.pacUrl.empty();
    }
    if (get("mode") != "manual")
        return settings;
    for (const std::string scheme : schemes) {
        const std::string host = get(scheme + "/host");
        const std::string port = get(scheme + "/port", scheme == "http" ? "8080" : "0");
        if (!host.empty())
            settings.proxy += scheme + "=" + host + (port == "0" ? "" : ":" + port) + ";";
    }
    settings.bypass = bypassOf(get("ignore-hosts"), "\n");
    return settings;
}

ProxySettings kdeSettings(const std::string& configuration) {
    const auto file = readFile(configuration + "kioslaverc", 0, largestText);
    std::map<std::string, std::string> values;
    bool isOurs = false;
    for (const std::string& line : splitAny(file ? *file : "", "\n")) {
        const size_t equals = line.find('=');
        if (line.starts_with('['))
            isOurs = line == "[Proxy Settings]";
        else if (isOurs && equals != line.npos)
            values[line.substr(0, equals)] = line.substr(equals + 1);
    }
    const std::string kind = values["ProxyType"];
    ProxySettings settings;
    settings.autoDetect = kind == "3";
    if (kind == "2")
        settings.pacUrl = values["Proxy Config Script"];
    if (kind != "1")
        return settings;
    for (const std::string scheme : schemes) {
        std::string proxy = values[scheme + "Proxy"];
        std::ranges::replace(proxy, ' ', ':');  // "http://proxy 3128"
        if (!proxy.empty())
            settings.proxy += scheme + "=" + proxy + ";";
    }
    if (values["ReversedException"] != "true")
        settings.bypass = bypassOf(values["NoProxyFor"], ", ");
    return settings;
}

}  // namespace

std::vector<ProxySettings> desktopProxySettings() {
    const std::string configuration = folder(Folder::Home) + ".config/";
    std::vector<ProxySettings> all = {gnomeSettings(configuration), kdeSettings(configuration)};
    std::erase_if(all, [](const ProxySettings& settings) {
        return !settings.autoDetect && settings.pacUrl.empty() && settings.proxy.empty();
    });
    return all;
}

}  // namespace host
