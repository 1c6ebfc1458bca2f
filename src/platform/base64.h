#pragma once

#include <string>
#include <string_view>

// Base64 with "+" and "/", padded with "=" to a multiple of four characters unless told otherwise,
// without line breaks.
std::string base64Encode(std::string_view bytes, bool isPadded = true);

// Also takes the URL-safe alphabet, white space between the characters, and a text without its
// padding. Empty for anything that isn't Base64.
std::string base64Decode(std::string_view text);
