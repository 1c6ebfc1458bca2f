#pragma once

#include <string>

// Who is at this computer. Apart from IsUserLoggedIn() the questions are about the session that
// this process runs in.
namespace CEnvironmentUser {

// The text that a pipe's peer is known by.
std::string GetCurrentProcessUserId();

bool IsUserLoggedIn();  // at the machine's own screen

bool IsSessionIdle();
bool IsWindowsSessionLocked();
bool IsLoginScreenActive();
bool IsRemoteSession();

}  // namespace CEnvironmentUser
