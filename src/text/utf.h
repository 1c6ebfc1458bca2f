#pragma once

#include <string>
#include <string_view>

// Conversions between UTF-8, in which all texts are kept, and the UTF-16 of some stored bytes.
// An invalid text gives an empty one; a NUL at the end is dropped.
std::string toUtf8(std::u16string_view text);
std::u16string toWide(std::string_view text);

// The characters that lie within the first bytes of a text, the last one whole.
std::string_view firstBytes(std::string_view text, size_t size);

// For a rich text. Line feeds become "<br/>", each invalid sequence "[bad-UTF8]".
std::string htmlEscape(std::string_view text);

// Without control characters, characters that only steer the layout of others, and invalid bytes.
// A name that this leaves unchanged looks on the screen like what it is.
std::string removeNonPrintable(std::string_view text);
