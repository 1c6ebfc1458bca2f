#pragma once

#include <cstdint>
#include <map>
#include <string>

// Facts about the machine and about this process.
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

std::string GetPlatformName();  // which builds of the agent run here
std::string GetWindowsProductName();
std::string GetOSVersionString();
std::string GetBuildVersion();  // version and commit of this program
std::string GetServerComment();

enum LanguageKind { UserLanguage = 1, SystemLanguage = 2 };
std::string GetUILanguage(LanguageKind kind);

bool GetServerLevel();  // a server that was installed without a graphical shell
bool IsDomainController();
bool IsHyperVGuest();

bool IsElevated();
bool IsConsoleSession();  // the session before the machine's own screen
std::string GetUserName();

// What the log says of the machine when the process starts.
std::map<std::string, std::string> GetSystemInfoMap();

}  // namespace CEnvironment

// True when the type has no bit outside the mask. A mask or type of 0 never fits.
bool IsOSType(uint32_t typeMask, CEnvironment::OSTypeValue osType);

// Whether the process runs inside the service entry, which sets it.
bool isRunningAsService();
void setRunningAsService(bool running);
