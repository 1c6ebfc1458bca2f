#include "host/proxy/proxy_settings.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "host/files.h"
#include "host/proxy/dhcp_lease.h"
#include "host/registry.h"
#include "host/root.h"

namespace host {

namespace {

const char* const settingsKey = R"(Software\Microsoft\Windows\CurrentVersion\Internet Settings)";

std::string variable(const char* name) {
    const char* value = getenv(name);
    return value ? value : "";
}

// Of "http://user:password@proxy:80/" only the address of the proxy, with the scheme.
std::string serverOf(std::string url) {
    if (url.ends_with('/'))
        url.pop_back();
    const size_t scheme = url.find("://");
    const size_t start = scheme == url.npos ? 0 : scheme + 3;
    const size_t at = url.rfind('@');
    return at == url.npos || at < start ? url : url.erase(start, at + 1 - start);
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
        const std::string url = variable((scheme + "_proxy").c_str());
        if (!url.empty())
            settings.proxy += (settings.proxy.empty() ? "" : ";") + scheme + "=" + serverOf(url);
    }
    settings.bypass = variable("no_proxy");
    std::ranges::replace(settings.bypass, ',', ';');
    return settings;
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
