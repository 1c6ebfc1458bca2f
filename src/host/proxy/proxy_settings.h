#pragma once

#include <map>
#include <string>
#include <vector>

#include "host/error.h"
#include "host/secure_memory.h"

namespace host {

// What people have entered about proxies, as it is written there.
struct ProxySettings {
    bool autoDetect = false;  // the network is to be asked for a script
    std::string pacUrl;
    std::string proxy;   // "proxy:80" or "http=proxy:80;https=other:443"
    std::string bypass;  // hosts to reach directly: "*.example.com;localhost"
};

Result<ProxySettings> userProxySettings();  // of the user that the thread acts for
// Of the machine's administrator: proxies from machineVariables(), the URL of a script from the
// same place of Hive::LocalMachine where users have theirs.
Result<ProxySettings> machineProxySettings();

// "http_proxy", "https_proxy" and "no_proxy" as they stand by now: the machine's administrators
// write them into /etc/environment, and this process may have been started with others. In
// capitals, too, where somebody has written them so; elsewhere scripts that go past the proxy don't
// expect these. They may hold a password.
std::map<std::string, std::string> machineVariables();

// The hosts of such a list as `bypass` has them: ".example.com" stands for all of the domain.
std::string bypassOf(const std::string& text, const char* separators);

// A proxy for which such a variable has a password, in either place: "http://user:password@proxy".
struct ProxyUser {
    std::string proxy, name = {}, password = {};

    ~ProxyUser() { wipe(password.data(), password.size()); }
};
std::vector<ProxyUser> machineProxyUsers();

// Where the network's own script may be found, the most likely place first.
std::vector<std::string> pacCandidates();

}  // namespace host
