#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

// Facts about this machine. The host root's machine.json can set osType, computerName, dnsName,
// workgroup, domainController, virtualGuest and uptime. Most others stand in files of the system,
// and so can lie below the root's `system/`.
namespace host {

// The number that the appliance knows the system by: 0x14180101, a Windows 10 workstation.
uint32_t osType();
std::string osName();
std::string osVersion();

std::string computerName();  // without its DNS domain, upper case
// Whether it is this computer's, in any letter case. The 15 characters that NetBIOS carries will
// do.
bool isComputerName(std::string_view name);
// With the DNS domain. While the DNS server is silent: as it was known last, or without.
std::string dnsName();
std::string serverComment();

struct Membership {  // exactly one is not empty
    std::string domain;
    std::string workgroup;
};
Membership membership();

bool isDomainController();
bool isVirtualGuest();
std::chrono::seconds uptime();
std::string bootId();  // another one after every start of the machine

struct CpuTimes {
    uint64_t busy = 0;
    uint64_t total = 0;
};
// Percent since `previous`, which moves on to now. The first call gives 0.
double cpuLoad(CpuTimes& previous);

enum class LanguageOf { User = 1, System = 2 };
// The name as the system has it ("de_DE.UTF-8"), or nothing.
std::string language(LanguageOf whose);

}  // namespace host
