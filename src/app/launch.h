#pragma once

#include <string>

// What the service starts for the users of the machine.

// The user interface, in each of their sessions.
void launchUIIntoAllSessions();

// The program that holds a support session. False when it didn't start, as when no accepted
// publisher has signed it.
bool launchSupportSession(const std::string& program, const std::string& startInfo);
