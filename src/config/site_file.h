#pragma once

#include <string>

#include "platform/path.h"

// The public key (DER) that belongs to this build: VORLA_SITE_KEY, or one made for the developer.
std::string siteSettingsKey();

// Fills the table of site_settings.h from a signed file, such as the one that an installer puts
// beside the program. tools/vorla-sign writes them.
//
// Throws std::runtime_error when the file can't be read, isn't signed, is signed with another key,
// or has been changed since. The table stays as it was then.
void loadSiteSettings(const CPath& file, const std::string& publicKey = siteSettingsKey());
