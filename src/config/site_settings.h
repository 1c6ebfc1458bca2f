#pragma once

#include <map>
#include <string>
#include <string_view>

#include "runtime/signals.h"

// The settings of the site that the agent was deployed for, such as "HOSTS" and "COMPANY". They
// come from a signed file that is loaded when the program starts; before that there are none.
// Keys are as they are written, upper case included.
std::string getSiteSetting(std::string_view key, std::string_view fallback = {});
void setSiteSetting(std::string_view key, std::string_view value);
void clearSiteSettings();

// Emitted with all of them when the file has been loaded.
signals::signal<std::map<std::string, std::string>>& siteSettingsLoaded();
