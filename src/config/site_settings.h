#pragma once

#include <map>
#include <string>
#include <string_view>

#include "platform/path.h"
#include "runtime/signals.h"

// The settings of the site that the agent was deployed for, such as "HOSTS" and "COMPANY". They
// come from a signed file that is loaded when the program starts; before that there are none.
// Keys are as they are written, upper case included. Tests have TestSite (config/testing.h).
std::string getSiteSetting(std::string_view key, std::string_view fallback = {});
void setSiteSetting(std::string_view key, std::string_view value);
void clearSiteSettings();

// The public key (DER) that belongs to this build: VORLA_SITE_KEY, or one made for the developer.
std::string siteSettingsKey();

// Takes the settings from a file such as the one that an installer puts beside the program.
// tools/vorla-sign writes them.
//
// Throws std::runtime_error when the file can't be read, isn't signed, is signed with another key,
// or has been changed since. The settings stay as they were then.
void loadSiteSettings(const CPath& file, const std::string& publicKey = siteSettingsKey());

// Emitted with all of them when a file has been loaded.
signals::signal<std::map<std::string, std::string>>& siteSettingsLoaded();
