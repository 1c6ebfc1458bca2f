#pragma once

#include <string>

#include "host/error.h"

namespace host {

// The machine's SMBIOS table: a byte 0, major and minor version, revision, the length as 32 bits
// (little-endian) and the structures. Only root can read it; NotFound: there is none.
Result<std::string> smbiosTable();

}  // namespace host
