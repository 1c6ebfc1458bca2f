#pragma once

#include <string>

#include "config/config_db.h"
#include "platform/path.h"

// Copies a downloaded installer to where it runs, a folder that nobody else can write to, and notes
// the copy in the settings. The name has to be a bare file name. Throws std::runtime_error when it
// fails.
CPath makeRunCopy(const CPath& installer, const std::string& name, AConfigDB& settings);
