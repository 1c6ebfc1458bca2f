#pragma once

#include <string>

#include "agent/support/desktop.h"

// What is started for the users of the machine.

// The user interface, in each of their sessions. Returns when all have ended.
void launchUIIntoAllSessions();

// The program that holds a support session. False when it didn't start, as when no accepted
// publisher has signed it. A user's own process needs no desktop: the program is where that is.
bool launchSupportSession(const std::string& program, const std::string& startInfo,
                          const harlen::Desktop& desktop = {});
