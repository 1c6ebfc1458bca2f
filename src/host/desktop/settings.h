#pragma once

#include "host/wait.h"

namespace host {

// A program of the desktop tells all others how to look, and at what scale. Who starts along with
// the desktop may come before it, and toolkits look for it only once: waits until it is there.
// False when it doesn't come in time, as some desktops have none, or when there is no screen.
bool waitForDesktopSettings(const Wait& wait);

}  // namespace host
