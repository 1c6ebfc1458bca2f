#include "host/proxy/dhcp_lease.h"

#include <arpa/inet.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>
#include <sstream>

#include "host/files.h"
#include "host/network.h"
#include "host/root.h"
#include "text/hex.h"
#include "text/strings.h"

namespace fs = std::filesystem;

namespace host {

namespace {

struct Lease {
    std::string address, script;
};

std::vector<std::string> filesIn(std::string_view folder) {
    std::vector<std::string> files;
    std::error_code error;
    for (fs::directory_iterator entry(systemPath(folder), error), end; !error && entry != end;
         entry.increment(error))
        files.push_back(entry->path());
    std::ranges::sort(files);
    return files;
}

// dhclient knows the option by the name that its settings give it.
std::set<std::string> namesOfOption() {
    std::set<std::string> names = {"unknown-252"};
    for (const std::string& line : linesOf(systemPath("/etc/dhcp/dhclient.conf"))) {
        std::istringstream words(line);
        std::string option, name, code, number;
        if (words >> option >> name >> code >> number && option == "option" && code == "code" &&
            number == "252")
            names.insert(name);
    }
    return names;
}

// A text in quotes, or "68:74:74:a" when it has a line feed or the like.
std::string optionText(const std::string& value) {
    if (value.starts_with('"'))
        return value.substr(1);
    std::string text;
    for (const std::string& byte : splitAny(value, ":;"))
        text += char(wholeNumber<uint8_t>(byte, 16).value_or(0));
    return text;
}

// The file grows with each renewal: the last lease of an interface counts.
void addDhclientLeases(const std::string& file, std::vector<Lease>& leases) {
    const std::set<std::string> names = namesOfOption();
    std::map<std::string, Lease> current;
    std::string interface;
    for (const std::string& line : linesOf(file)) {
        std::istringstream words(line);
        std::string key, value;
        words >> key >> value;
        if (key == "interface")
            current[interface = value] = {};
        else if (key == "fixed-address")
            current[interface].address = value.substr(0, value.find(';'));
        else if (key == "option" && names.contains(value) && words >> value)
            current[interface].script = optionText(value);
    }
    for (const auto& [name, lease] : current)
        leases.push_back(lease);
}

// dhcpcd keeps the server's answer as it came: the address, and the options behind the fixed part.
Lease dhcpcdLease(const std::string& file) {
    constexpr size_t addressAt = 16, optionsAt = 240;
    constexpr uint8_t padding = 0, end = 255, scriptsAddress = 252;
    const auto answer = readFile(file);
    if (!answer || answer->size() < optionsAt)
        return {};
    const auto byteAt = [&](size_t at) { return uint8_t((*answer)[at]); };

    Lease lease;
    char address[INET_ADDRSTRLEN];
    lease.address = inet_ntop(AF_INET, answer->data() + addressAt, address, sizeof address);
    for (size_t at = optionsAt; at + 1 < answer->size() && byteAt(at) != end;) {
        if (byteAt(at) == padding) {
            ++at;
            continue;
        }
        if (byteAt(at) == scriptsAddress)
            lease.script += answer->substr(at + 2, byteAt(at + 1));
        at += 2 + byteAt(at + 1);
    }
    return lease;
}

std::vector<Lease> allLeases() {
    std::vector<Lease> leases;
    for (const std::string& file : filesIn("/run/NetworkManager/devices"))
        leases.push_back({variableIn(file, "dhcp4.ip_address"), variableIn(file, "dhcp4.wpad")});
    for (const std::string& file : filesIn("/run/systemd/netif/leases"))
        leases.push_back({variableIn(file, "ADDRESS"),
                          fromHex(variableIn(file, "OPTION_252")).value_or(std::string())});
    for (const std::string& file : filesIn("/var/lib/dhcp"))
        addDhclientLeases(file, leases);
    for (const std::string& file : filesIn("/var/lib/dhcpcd"))
        leases.push_back(dhcpcdLease(file));
    return leases;
}

// Leases stay when the machine has left their network.
bool isOurs(const std::string& text, const std::vector<Interface>& interfaces) {
    Bytes address(sizeof(in_addr));
    return inet_pton(AF_INET, text.c_str(), address.data()) == 1 &&
           std::ranges::any_of(interfaces, [&](const Interface& each) {
               return std::ranges::any_of(each.addresses,
                                          [&](const auto& own) { return own.first == address; });
           });
}

}  // namespace

std::vector<std::string> leasedPacUrls() {
    std::vector<std::string> urls;
    const auto adapters = interfaces();
    if (!adapters)
        return urls;
    for (const auto& [address, script] : allLeases()) {
        // Some servers end it with a line feed or a zero, which the clients may escape.
        const auto end = std::ranges::find_if(
            script, [](char c) { return c <= ' ' || c > '~' || c == '"' || c == '\\'; });
        const std::string url(script.begin(), end);
        if (!url.empty() && isOurs(address, *adapters) && std::ranges::count(urls, url) == 0)
            urls.push_back(url);
    }
    return urls;
}

}  // namespace host
