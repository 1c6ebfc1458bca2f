#pragma once

#include <memory>

#include "host/desktop/screen.h"

namespace host {

// That of a desktop on Wayland, as far as it hands it out, which GNOME and KDE do. Its programs for
// X have a server of their own there: that still knows their windows, and is black otherwise.
std::unique_ptr<Screen> makeWaylandScreen();

}  // namespace host
