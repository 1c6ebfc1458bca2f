#pragma once

#include <string>
#include <string_view>

// Packed texts, as the endpoint's thumbnail travels. A packed text says so in its first byte, so
// decompressString() may be given any text: what isn't packed comes back as it is.

// Type 1 is the fastest and 3 the smallest.
std::string compressString(std::string_view text, int type = 2);

// Empty when the packed bytes are damaged, or hold more than 16 MiB.
std::string decompressString(std::string_view text);
