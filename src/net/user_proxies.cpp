#include <unistd.h>

#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <ranges>

#include "config/registry_config_db.h"
#include "host/proxy/desktop_proxies.h"
#include "host/user.h"
#include "log/log.h"
#include "net/proxy_config.h"
#include "runtime/clocks.h"
#include "runtime/scope_exit.h"
#include "runtime/thread.h"
#include "text/strings.h"

namespace net {
namespace {

using host::Hive;
using host::RegistryKey;

constexpr size_t mostTexts = 10, longestText = 2048;
const char* const profileList = R"(SOFTWARE\Microsoft\Windows NT\CurrentVersion\ProfileList)";

// By their lower case, as texts that differ only in that are one.
using Texts = std::map<std::string, std::string>;

void add(Texts& texts, const std::string& text) {
    if (!text.empty() && text.size() <= longestText)
        texts[toLower(text)] = text;
}

// What the users have entered, as far as it has been read. The reading thread keeps it alive.
struct Findings {
    std::mutex mutex;
    Texts pacUrls, proxies;
};

// The first of them, for which `kind` is the word in the log.
std::vector<std::string> chooseFrom(const Texts& texts, const std::string& kind,
                                    const char* plural) {
    std::vector<std::string> chosen;
    for (const std::string& text : texts | std::views::values) {
        if (chosen.size() < mostTexts) {
            LOG(SOCK_PROXY, DBG1) << "Win_EachUser found " << kind << " -- " << withoutUser(text);
            chosen.push_back(text);
        } else {
            LOG(SOCK_PROXY, WARNING)
                << "ignoring beyond 10 " << plural << " -- " << withoutUser(text);
        }
    }
    return chosen;
}

// Names that no other scan uses at the same time.
std::string hivePrefix() {
    char prefix[16];
    snprintf(prefix, sizeof prefix, "KS%08llx_",
             (unsigned long long)((getpid() ^ clocks::wallMicroseconds()) % 0xFFFFFFFF));
    return prefix;
}

bool isBuiltin(const std::string& sid) {
    return sid == "S-1-5-18" || sid == "S-1-5-19" || sid == "S-1-5-20" || sid == ".DEFAULT";
}

// Empty when it isn't known, which is logged.
std::string hiveFile(const std::string& sid) {
    const auto profile =
        RegistryKey::open(Hive::LocalMachine, profileList + ("\\" + sid), host::Open::Read);
    if (!profile) {
        LOG(SOCK_PROXY, ERROR) << "failed to open the profile SID for getting the profile path";
        return {};
    }
    const auto path = profile->value("ProfileImagePath");
    if (path && (path->type == AConfigDB::Text || path->type == AConfigDB::ExpandableText))
        return path->text + "/NTUSER.DAT";
    LOG(SOCK_PROXY, ERROR) << "failed to get the profile path";
    return {};
}

void readHive(const std::string& name, Findings& findings) {
    CRegistryConfigDB users(Hive::Users, "");
    for (const char* const software : {"\\SOFTWARE", "\\SOFTWARE\\Policies"}) {
        const std::string section =
            name + software + R"(\Microsoft\Windows\CurrentVersion\Internet Settings)";
        const std::string pacUrl = users.getValue("AutoConfigURL", {}, section);
        const bool hasProxy = users.getValue("ProxyEnable", {}, section) == "1";
        const std::string proxy = hasProxy ? users.getValue("ProxyServer", {}, section) : "";
        const std::lock_guard lock(findings.mutex);
        add(findings.pacUrls, pacUrl);
        add(findings.proxies, proxy);
    }
}

// With his rights, as he can let the path lead anywhere.
host::ErrorCode mountAs(const std::string& sid, const std::string& name, const std::string& file) {
    const auto user = host::userFromId(sid);
    if (!user)
        return user.code();
    const host::ActingAs himself(*user);
    return host::mountHive(name, file);
}

// The hive of a user who isn't logged on has to be loaded meanwhile.
void readUser(const std::string& sid, const std::string& prefix, Findings& findings) {
    if (RegistryKey::open(Hive::Users, sid, host::Open::Read))
        return readHive(sid, findings);
    const std::string file = hiveFile(sid), name = prefix + sid;
    if (file.empty())
        return;
    if (const host::ErrorCode error = mountAs(sid, name, file)) {
        // Not everybody has entered something, nor has a home that opens before he logs on.
        if (error != host::Error::NotFound && error != host::Error::NotAllowed)
            LOG(SOCK_PROXY, ERROR) << "Failed to load hive for " << sid << " from " << file << ": "
                                   << error << " -- skipping profile";
        return;
    }
    const ScopeExit unload{[&] {
        if (const host::ErrorCode error = host::unmountHive(name))
            LOG(SOCK_PROXY, ERROR) << "Failed to unload hive for " << sid << ": " << error;
    }};
    readHive(name, findings);
}

void readDesktops(Findings& findings) {
    for (const host::User& user : host::recentUsers()) {
        if (AThread::current().isStopRequested())
            return;
        const host::ActingAs himself(user);
        for (const host::ProxySettings& settings : host::desktopProxySettings()) {
            const std::lock_guard lock(findings.mutex);
            add(findings.pacUrls, settings.pacUrl);
            add(findings.proxies, settings.proxy);
        }
    }
}

void readAllUsers(Findings& findings) {
    const std::string prefix = hivePrefix();
    const auto profiles = RegistryKey::open(Hive::LocalMachine, profileList, host::Open::Read);
    if (!profiles)
        LOG(SOCK_PROXY, ERROR) << "failed to open registry's profile list " << profiles.code();
    const std::vector<std::string> sids =
        profiles ? profiles->keyNames() : std::vector<std::string>();
    for (const std::string& sid : sids) {
        if (AThread::current().isStopRequested())
            return;
        LOG(SOCK_PROXY, DBG1) << "querying profile SID: " << sid;
        if (isBuiltin(sid)) {
            LOG(SOCK_PROXY, DBG1) << "skipping builtin profile";
            continue;
        }
        readUser(sid, prefix, findings);
    }
    LOG(SOCK_PROXY, DBG1) << "finished enumerating over profile SIDs";
    readDesktops(findings);
}

// Lets a thread read, as the home of a user may lie on a server that doesn't answer any more. While
// one hangs there, all get what it has found before.
std::shared_ptr<Findings> findingsInTime() {
    constexpr std::chrono::seconds patience(5);
    struct Reader {
        std::mutex mutex;
        std::shared_ptr<Findings> findings;
        CThread thread;
    };
    static Reader& reader = *new Reader;

    std::shared_ptr<Findings> findings;
    {
        const std::lock_guard lock(reader.mutex);
        if (!reader.thread.isRunning()) {
            reader.findings = std::make_shared<Findings>();
            reader.thread.start("user-proxies",
                                [findings = reader.findings] { readAllUsers(*findings); });
        }
        findings = reader.findings;
    }
    const host::AbortFlag& stop = AThread::current().stopFlag();
    if (!reader.thread.wait({patience, &stop})) {
        if (stop)
            reader.thread.requestStop();
        else
            LOG(SOCK_PROXY, WARNING) << "some users' proxies can't be read in time";
    }
    return findings;
}

}  // namespace

std::vector<ProxyConfig> proxiesOfAllUsers() {
    const std::shared_ptr<Findings> findings = findingsInTime();
    const std::lock_guard lock(findings->mutex);
    std::vector<ProxyConfig> configs;
    for (const std::string& url : chooseFrom(findings->pacUrls, "PAC URL", "PAC URLs"))
        configs.push_back({.pacUrl = url, .trustInScript = Trust::None});
    for (const std::string& text : chooseFrom(findings->proxies, "HTTP Proxy", "HTTP Proxy"))
        configs.push_back({.trust = Trust::None, .proxies = SchemeProxies::parse(text)});
    return configs;
}

}  // namespace net
