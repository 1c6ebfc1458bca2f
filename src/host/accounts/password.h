#pragma once

#include <string>
#include <string_view>

#include "host/error.h"

namespace host {

// Whether a log-on screen takes all of its characters. A NUL ends it, here and below.
bool canBeTyped(std::u16string_view password);

// What the system keeps of a password. Leaves no clear copy behind. BadParameter: it isn't valid
// UTF-16, or can't be typed.
Result<std::string> passwordHash(std::u16string_view password);
bool isPassword(std::u16string_view password, const std::string& hash);

}  // namespace host
