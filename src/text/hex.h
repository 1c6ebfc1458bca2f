#pragma once

#include <optional>
#include <string>
#include <string_view>

// Bytes as hexadecimal digits, two a byte: lower-case ones out, either case in.
std::string toHex(std::string_view bytes);

// Nothing when a digit is missing or isn't one.
std::optional<std::string> fromHex(std::string_view digits);
