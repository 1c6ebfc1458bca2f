#pragma once

#include <string_view>

#include "host/error.h"

namespace host {

// Removes a file or a folder with all below it when the agent begins after the machine's next
// start, for what is still in use now.
ErrorCode removeLater(std::string_view path);
void finishRemovals();

}  // namespace host
