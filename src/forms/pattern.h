#pragma once

#include <string>
#include <string_view>

// Whether a POSIX extended regular expression fits the whole text, where "." is any character,
// line feeds included, and letters are those of every language. Throws std::runtime_error for one
// that can't be read, or that has too many ways to fit: the expression may come from outside.
bool fitsPattern(std::string_view text, std::string_view pattern);
