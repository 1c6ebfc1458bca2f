#include "host/machine.h"

#include <netdb.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <sstream>
#include <utility>

#ifdef __x86_64__
#include <cpuid.h>
#endif

#include "host/aside.h"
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

// The full name of a host, as the system's files and DNS servers have it. Nothing when these don't
// answer.
std::optional<std::string> lookUpFullName(const std::string& host) {
    addrinfo wanted = {};
    wanted.ai_flags = AI_CANONNAME;
    addrinfo* found = nullptr;
    const int error = getaddrinfo(host.c_str(), nullptr, &wanted, &found);
    if (error == EAI_AGAIN)
        return std::nullopt;
    if (error != 0)
        return host;
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    // Its address may have more names, and "localhost" be the first.
    const std::string name = found->ai_canonname ? found->ai_canonname : "";
    return startsWith(name, host + ".", false) ? name : host;
}

// "workgroup = SHOP" in the section [global], where Samba isn't particular about blanks and case.
std::string sambaWorkgroup() {
    bool isGlobal = true;
    for (const std::string& line : linesOf(systemPath("/etc/samba/smb.conf"))) {
        const std::string_view entry = trim(line);
        const size_t end = std::min(entry.find('='), entry.size());
        if (entry.starts_with('['))
            isGlobal = equalsIgnoreCase(entry, "[global]");
        else if (isGlobal && equalsIgnoreCase(trim(entry.substr(0, end)), "workgroup"))
            return std::string(trim(entry.substr(std::min(end + 1, entry.size()))));
    }
    return {};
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
    const std::string name = hostName();
    return toUpper(name.substr(0, name.find('.')));
}

bool isComputerName(std::string_view name) {
    constexpr size_t netbiosLength = 15;
    const std::string own = computerName();
    return equalsIgnoreCase(name, own) || equalsIgnoreCase(name, own.substr(0, netbiosLength));
}

std::string dnsName() {
    if (const auto set = fact<std::string>("dnsName"))
        return *set;
    const std::string host = hostName();
    if (host.find('.') != host.npos)
        return host;

    struct Search {
        std::mutex mutex;
        std::string host, found;
        std::future<std::optional<std::string>> answer;  // until it has been read
    };
    static Search& search = *new Search;
    const std::lock_guard lock(search.mutex);
    if (search.host != host) {
        search.host = search.found = host;
        search.answer = {};
    }
    const bool isLate = search.answer.valid();
    if (!isLate)
        search.answer = callAside([host] { return lookUpFullName(host); });
    if (const auto answer = answerOf(search.answer, Wait{std::chrono::seconds(isLate ? 0 : 1)}))
        search.found = answer->value_or(search.found);
    return search.found;
}

std::string serverComment() {
    return variableIn(systemPath("/etc/machine-info"), "PRETTY_HOSTNAME");
}

Membership membership() {
    if (const auto text = readFile(machineRoot() + "directory.json")) {
        const auto directory = parseJson(*text);
        if (const auto domain = directory.find("domain");
            domain != directory.end() && domain->is_string())
            return {*domain, ""};
    }
    if (const auto set = fact<std::string>("workgroup"))
        return {"", *set};
    const std::string workgroup = sambaWorkgroup();
    return {"", workgroup.empty() ? "WORKGROUP" : workgroup};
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

std::string bootId() {
    const auto id = readFile(systemPath("/proc/sys/kernel/random/boot_id"));
    return id ? *id : "";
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

std::string language(LanguageOf whose) {
    if (whose == LanguageOf::User) {
        for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
            if (const std::string value = fromEnvironment(name); !value.empty())
                return value;
        }
        return {};
    }
    const std::string set = variableIn(systemPath("/etc/default/locale"), "LANG");
    return set.empty() ? variableIn(systemPath("/etc/locale.conf"), "LANG") : set;
}

}  // namespace host
