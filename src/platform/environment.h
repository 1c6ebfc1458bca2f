#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "host/machine.h"

// Facts about this computer, about who sits before it, and about this process.
namespace CEnvironment {

// The kind of system, as the appliance numbers it: the family in the top four bits, then platform,
// version and product. The values here are those that somebody compares with.
enum OSTypeValue : int32_t {
    Unknown = 0,
    WindowsVista = 0x14110101,
    Windows7 = 0x14120101,
    Windows8 = 0x14140101,
    Windows10 = 0x14180101,
};

OSTypeValue GetOSType();
bool IsOSAtLeast(OSTypeValue required, OSTypeValue actual);

std::string GetPlatformName();                  // which builds of the agent run here
void SetPlatformName(const std::string& name);  // at the start, before there are other threads
std::string GetWindowsProductName();
std::string GetOSVersionString();
std::string GetBuildVersion();  // version and commit of this program
std::string GetBuildTime();     // when this version was first built
std::string GetServerComment();

enum LanguageKind { UserLanguage = 1, SystemLanguage = 2 };
std::string GetUILanguage(LanguageKind kind);

bool GetServerLevel();  // a server that was installed without a graphical shell
bool IsDomainController();
bool IsHyperVGuest();

bool IsElevated();
bool IsConsoleSession();    // that of the user at the machine's own screen, also a locked one
std::string GetUserName();  // of the user whom this process belongs to

// What the log says of the machine when the process starts.
std::map<std::string, std::string> GetSystemInfoMap();

}  // namespace CEnvironment

// True when the type has no bit outside the mask. A mask or type of 0 never fits.
bool IsOSType(uint32_t typeMask, CEnvironment::OSTypeValue osType);

std::string getComputerName();
std::string getComputerNameEx();  // with its DNS domain

// The computer belongs to a domain or to a workgroup; the other name is empty.
std::string getDomainInfo();
std::string getDomainName();  // the workgroup, or else the domain

int64_t getUptimeSeconds();

// Mount point of each local disk, with the percentage that is used.
std::map<std::string, std::string> getFixedDrives();

// Percent since the sampler's last use; the first use gives 0.
using PerformanceSampler = host::CpuTimes;
double getCpuLoad(PerformanceSampler& sampler);

// Whether the process runs inside the service entry, which sets it.
bool isRunningAsService();
void setRunningAsService(bool running);

namespace CEnvironmentUser {

// The text by which a pipe's peer would know this process's user.
std::string GetCurrentProcessUserId();

bool IsUserLoggedIn();  // at the machine's own screen

// About the session that this process runs in.
bool IsSessionIdle();
bool IsWindowsSessionLocked();
bool IsLoginScreenActive();
bool IsRemoteSession();

}  // namespace CEnvironmentUser
