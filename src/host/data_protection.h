#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"

namespace host {

// Whose key protects a value that is stored: the machine's, which every local user can read, so
// that the file with the value must be its owner's alone; or that of currentUser().
enum class KeyOf { Machine, User };

// Encrypts a value for a file or the registry. The first value makes the key.
// NotAllowed: there is no key and no right to make one.
Result<std::string> protectData(std::string_view clear, KeyOf whose);

// BadData: damaged, or protected by another machine or user. The caller wipes the bytes, which stay
// in one place: a short std::string would leave a copy wherever it was moved from.
Result<std::vector<char>> unprotectData(std::string_view blob);

}  // namespace host
