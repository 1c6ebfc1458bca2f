#pragma once

#include <string>

// The id that the machine's maker gave it, "33221100-5544-7766-8899-aabbccddeeff". Empty when the
// firmware doesn't tell one, which is logged. Only root can ask.
std::string getSmbiosSystemUuid();
