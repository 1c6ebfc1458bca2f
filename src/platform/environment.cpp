#include "platform/environment.h"

#include <atomic>

#include "host/disks.h"
#include "host/registry.h"
#include "host/session.h"
#include "host/user.h"
#include "log/log.h"

namespace {

std::atomic<bool> runningAsService = false;

std::string& platformName() {
    static std::string& name = *new std::string("winNT-64");
    return name;
}

const char* yesNo(bool value) {
    return value ? "true" : "false";
}

// A session that has gone meanwhile answers no to everything.
host::Session ownSession() {
    const uint32_t id = host::ownSession();
    if (const auto sessions = host::sessions()) {
        for (const host::Session& session : *sessions) {
            if (session.id == id)
                return session;
        }
    }
    return {.id = id, .station = {}, .user = {}};
}

}  // namespace

namespace CEnvironment {

OSTypeValue GetOSType() {
    return OSTypeValue(host::osType());
}

bool IsOSAtLeast(OSTypeValue required, OSTypeValue actual) {
    constexpr int32_t version = 0x0fffffff;
    return (required & actual & ~version) != 0 && (actual & version) >= (required & version);
}

std::string GetPlatformName() {
    return platformName();
}
void SetPlatformName(const std::string& name) {
    platformName() = name;
}
std::string GetWindowsProductName() {
    return host::osName();
}
std::string GetOSVersionString() {
    return host::osVersion();
}
std::string GetBuildVersion() {
    return VORLA_BUILD_VERSION;
}
std::string GetBuildTime() {
    return __DATE__ " " __TIME__;
}
std::string GetServerComment() {
    return host::serverComment();
}
std::string GetUILanguage(LanguageKind kind) {
    return host::language(host::LanguageOf(kind));
}

bool GetServerLevel() {
    const auto key = host::RegistryKey::open(
        host::Hive::LocalMachine,
        "Software\\Microsoft\\Windows NT\\CurrentVersion\\Server\\ServerLevels", host::Open::Read);
    const auto isSet = [&](const char* name) {
        const auto value = key->value(name);
        return value && value->text == "1";
    };
    return key && (isSet("NanoServer") || (isSet("ServerCore") && !isSet("Server-Gui-Shell")));
}

bool IsDomainController() {
    return host::isDomainController();
}
bool IsHyperVGuest() {
    return host::isVirtualGuest();
}

bool IsElevated() {
    return host::isElevated();
}
bool IsConsoleSession() {
    const auto present = host::presentUser();
    return present && present->id == host::ownSession();
}
std::string GetUserName() {
    return host::processUser().name;
}

std::map<std::string, std::string> GetSystemInfoMap() {
    return {
        {"Version", GetOSVersionString()},
        {"ComputerName", getComputerName()},
        {"hasElevatedRights", yesNo(IsElevated())},
        {"Uptime", std::to_string(getUptimeSeconds())},
        {"IsSafeMode", yesNo(false)},  // a rescue boot starts neither service nor desktop
        {"RunningAsSystem", yesNo(host::processUser().uid == 0)},
    };
}

}  // namespace CEnvironment

bool IsOSType(uint32_t typeMask, CEnvironment::OSTypeValue osType) {
    if (typeMask == 0 || osType == 0) {
        LOGF(UTIL, WARNING, "IsOSType() returning false for bad typeMask: %x or osType: %x",
             typeMask, unsigned(osType));
        return false;
    }
    return (typeMask & osType) == uint32_t(osType);
}

std::string getComputerName() {
    return host::computerName();
}
std::string getComputerNameEx() {
    return host::dnsName();
}

std::string getDomainInfo() {
    return host::membership().domain;
}

std::string getDomainName() {
    const host::Membership membership = host::membership();
    return membership.domain.empty() ? membership.workgroup : membership.domain;
}

int64_t getUptimeSeconds() {
    return host::uptime().count();
}
std::map<std::string, std::string> getFixedDrives() {
    return host::fixedDrives();
}
double getCpuLoad(PerformanceSampler& sampler) {
    return host::cpuLoad(sampler);
}

bool isRunningAsService() {
    return runningAsService;
}
void setRunningAsService(bool running) {
    runningAsService = running;
}

namespace CEnvironmentUser {

std::string GetCurrentProcessUserId() {
    return host::userId(host::processUser().uid);
}

bool IsUserLoggedIn() {
    return bool(host::consoleUser());
}

bool IsSessionIdle() {
    return host::isIdle(host::ownSession());
}
bool IsWindowsSessionLocked() {
    return host::isLocked(host::ownSession());
}
bool IsLoginScreenActive() {
    return ownSession().greeter.has_value();
}
bool IsRemoteSession() {
    return ownSession().remote;
}

}  // namespace CEnvironmentUser
