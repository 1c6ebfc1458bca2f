#pragma once

#include <string>
#include <string_view>

#include "host/error.h"

namespace host {

// What the system keeps of a password, up to its first NUL. Leaves no clear copy behind.
// BadParameter: it isn't valid UTF-16, or has a character that no log-on screen takes.
Result<std::string> passwordHash(std::u16string_view password);
bool isPassword(std::u16string_view password, const std::string& hash);

}  // namespace host
