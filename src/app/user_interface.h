#pragma once

#include <functional>
#include <memory>
#include <string>

#include "host/wait.h"

class ICredential;

// What the program finds in harlen-ui.so. Windows and pictures take memory that the service, which
// runs all day, shouldn't carry, so a process loads that library when it shows something.
//
// The library shares the program's own code and state: its symbols are looked up there first.
struct UserInterface {
    int (*runTray)(const std::string& endpoint, bool isAlone);
    int (*runCallbackButton)(
        const std::string& endpoint, const std::string& id,
        const std::function<bool(const std::string& path, const std::string& startInfo)>&
            launchSession);
    std::shared_ptr<ICredential> (*askForProxyCredentials)(const std::string& proxy,
                                                           const host::Wait& wait);
};

inline constexpr auto userInterfaceSymbol = "harlenUserInterface";
