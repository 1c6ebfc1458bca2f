#pragma once

#include <memory>

#include "host/desktop/duplication.h"

namespace host {

// The frames of a display on Wayland. Null: the desktop hands out none, so there are only those of
// its server for X.
Result<std::unique_ptr<DuplicatedOutput>> duplicateOnWayland(const DisplayOutput& output);

}  // namespace host
