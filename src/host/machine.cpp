#include "host/machine.h"

#include <mntent.h>
#include <netdb.h>
#include <sys/statvfs.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <memory>
#include <set>
#include <sstream>
#include <utility>

#ifdef __x86_64__
#include <cpuid.h>
#endif

#include "host/clock.h"
#include "host/files.h"
#include "host/root.h"
#include "text/json.h"
#include "text/strings.h"

namespace host {

namespace {

std::string hostName() {
    char name[HOST_NAME_MAX + 1] = {};
    gethostname(name, sizeof name - 1);
    return name;
}

std::string hypervisorName() {
#ifdef __x86_64__
    constexpr unsigned hypervisorLeaf = 0x40000000;
    constexpr unsigned runsAsGuest = 1u << 31;
    unsigned eax, ebx, ecx, edx;
    __cpuid(1, eax, ebx, ecx, edx);
    if (ecx & runsAsGuest) {
        __cpuid(hypervisorLeaf, eax, ebx, ecx, edx);
        const unsigned name[] = {ebx, ecx, edx};
        return std::string(reinterpret_cast<const char*>(name), sizeof name);
    }
#endif
    return {};
}

bool isLocalDisk(std::string_view device) {
    return device.starts_with("/dev/") && !device.starts_with("/dev/loop") &&
           !device.starts_with("/dev/sr");
}

}  // namespace

uint32_t osType() {
    constexpr uint32_t windows10Workstation = 0x14180101;
    const auto set = fact<nlohmann::json>("osType");
    return set ? numberOf(*set) : windows10Workstation;
}

std::string osName() {
    return variableIn(systemPath("/etc/os-release"), "PRETTY_NAME");
}

std::string osVersion() {
    utsname system;
    uname(&system);
    return system.release;
}

std::string computerName() {
    if (const auto set = fact<std::string>("computerName"))
        return *set;
    constexpr size_t maxLength = 15;
    const std::string name = hostName();
    return toUpper(name.substr(0, std::min(name.find('.'), maxLength)));
}

std::string dnsName() {
    if (const auto set = fact<std::string>("dnsName"))
        return *set;
    const std::string name = hostName();
    addrinfo wanted = {};
    wanted.ai_flags = AI_CANONNAME;
    addrinfo* found = nullptr;
    if (getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0)
        return name;
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    return found->ai_canonname ? found->ai_canonname : name;
}

std::string serverComment() {
    return variableIn(systemPath("/etc/machine-info"), "PRETTY_HOSTNAME");
}

Membership membership() {
    const std::string path = machineRoot() + "directory.json";
    if (const auto text = readFile(path)) {
        const auto directory = parseJson(*text);
        const auto domain = directory.find("domain");
        if (domain == directory.end() || !domain->is_string())
            throwDamaged(path, "no domain");
        return {*domain, ""};
    }
    return {"", fact<std::string>("workgroup").value_or("WORKGROUP")};
}

bool isDomainController() {
    return fact<bool>("domainController").value_or(false);
}

bool isVirtualGuest() {
    return fact<bool>("virtualGuest").value_or(hypervisorName() == "Microsoft Hv");
}

std::chrono::seconds uptime() {
    if (const auto set = fact<int64_t>("uptime"))
        return std::chrono::seconds(*set);
    return std::chrono::duration_cast<std::chrono::seconds>(monotonicTime());
}

double cpuLoad(CpuTimes& previous) {
    // The first line: user, nice, system, idle, waiting for disks, interrupts (2), stolen.
    const auto text = readFile(systemPath("/proc/stat"));
    std::istringstream line(text ? *text : "");
    std::string name;
    std::array<uint64_t, 8> times = {};
    line >> name;
    for (uint64_t& time : times)
        line >> time;

    CpuTimes now;
    for (const uint64_t time : times)
        now.total += time;
    now.busy = now.total - times[3] - times[4];

    const CpuTimes before = std::exchange(previous, now);
    // The system may count the time spent waiting backwards.
    if (before.total == 0 || now.total <= before.total || now.busy <= before.busy)
        return 0;
    return std::min(100.0, 100.0 * (now.busy - before.busy) / (now.total - before.total));
}

std::map<std::string, std::string> fixedDrives() {
    std::map<std::string, std::string> drives;
    if (const auto set = fact<std::map<std::string, int>>("drives")) {
        for (const auto& [mountPoint, used] : *set)
            drives[mountPoint] = std::to_string(used);
        return drives;
    }

    const std::unique_ptr<FILE, decltype(&endmntent)> mounts(setmntent("/proc/self/mounts", "re"),
                                                             endmntent);
    std::set<std::string> seen;
    mntent entry;
    char buffer[4096];
    while (mounts && getmntent_r(mounts.get(), &entry, buffer, sizeof buffer)) {
        struct statvfs space;
        if (!isLocalDisk(entry.mnt_fsname) || !seen.insert(entry.mnt_fsname).second ||
            statvfs(entry.mnt_dir, &space) != 0 || space.f_blocks == 0)
            continue;
        const double used = 100.0 * (space.f_blocks - space.f_bfree) / space.f_blocks;
        drives[entry.mnt_dir] = std::to_string(std::lround(used));
    }
    return drives;
}

std::string language(LanguageOf whose) {
    if (whose == LanguageOf::User) {
        for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
            if (const char* value = getenv(name); value && *value)
                return value;
        }
        return {};
    }
    const std::string set = variableIn(systemPath("/etc/default/locale"), "LANG");
    return set.empty() ? variableIn(systemPath("/etc/locale.conf"), "LANG") : set;
}

}  // namespace host
