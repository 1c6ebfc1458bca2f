#pragma once

#include <vector>

#include "host/proxy/proxy_settings.h"

namespace host {

// What the user that the thread acts for has entered in the settings of GNOME and KDE, as far as it
// says something.
std::vector<ProxySettings> desktopProxySettings();

}  // namespace host
