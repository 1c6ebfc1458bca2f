/*
 * Lets callers create a Screen without seeing its concrete type.
 */
#pragma once

#include <memory>

#include "host/desktop/screen.h"

namespace host {

std::unique_ptr<Screen> makeXScreen();

}  // namespace host
