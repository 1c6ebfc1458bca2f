#pragma once

#include <string>
#include <vector>

// Starts a program or opens a document or a URL, for the user at the machine or as this process.
// `parameters` are a program's arguments in one text.
//
// For the user a document without parameters is opened by a copy of this program in his session, so
// that his choice of programs counts. Nobody waits for what was started, and a start that fails
// never falls back to the service's own user.
bool general_exec(const std::string& target, const std::string& parameters, bool asConsoleUser);

// How the user at the machine opens a link with his own browser. Empty: he has none.
std::vector<std::string> GetDefaultBrowserCommand(const std::string& link);

// Does what such a copy was started for, and ends it. Returns in every other process.
void generalExecMain();
