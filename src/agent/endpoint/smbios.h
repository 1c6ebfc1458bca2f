#pragma once

#include <string>

// The id that the machine's maker gave it, "33221100-5544-7766-8899-aabbccddeeff". Empty when the
// firmware doesn't tell one, which is logged. Only root can ask.
//
// Tables newer than `highestVersion` (0x207 is 2.7) are read as if they were of that one, as newer
// ones only add to it.
std::string getSmbiosSystemUuid(int highestVersion = 0x300);
