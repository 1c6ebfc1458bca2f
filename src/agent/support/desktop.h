#pragma once

#include <map>
#include <string>

#include "host/user.h"

namespace harlen {

// The variables with which a program that the service starts shows itself on an X display. Without
// any it does so where the service itself would.
using Desktop = std::map<std::string, std::string>;

// The machine's own screen, whoever sits there, or nobody. What nobody will see there is logged.
// While the machine starts this waits for a screen, until two minutes after the start.
Desktop desktopOfConsole();
// The one on which this program of a user's shows itself. Throws std::runtime_error when he has
// none.
Desktop desktopOf(pid_t program, const std::string& userId);

}  // namespace harlen
