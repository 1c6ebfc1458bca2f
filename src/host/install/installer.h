#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"
#include "host/wait.h"

// Installs packages and removes products, asked in the words of msiexec:
//
//     {"msiexec.exe", "/qn", "/l*v", LOG, "/i", PACKAGE, "NAME=value", ...}
//     {"msiexec.exe", "/qn", "/x", PRODUCT, "NAME=value", ...}
//
// A package is a program; for a product the one is run that its package has left in the list of
// products. Both get the NAME=value arguments. harlen-installer, beside this program, does it, so
// that it goes on when this one is replaced or removed. Other options change nothing.
namespace host::installer {

struct Outcome {
    // InstallationFailed: the program did; ProductUnknown; PackageUnreadable; InstallerBusy:
    // another installation runs; InstallationLogFailed. TimedOut and Cancelled: the wait is over
    // and the installation goes on.
    ErrorCode code;
    std::string output;
};

Outcome run(const std::vector<std::string>& msiexec, const Wait& wait = {});
ErrorCode start(const std::vector<std::string>& msiexec);  // and nobody waits for it

// What is known of an installed product: "LocalPackage" is the copy of its package.
Result<std::string> property(std::string_view product, std::string_view name);
// "LastUsedSource" and "PackageName" tell where its package came from.
enum class Context { User, Machine };
Result<std::string> source(std::string_view product, Context context, std::string_view name);

}  // namespace host::installer
