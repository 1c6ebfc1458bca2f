#pragma once

#include <cstddef>
#include <map>
#include <string_view>

#include "security/secure_buffer.h"
#include "security/wiped.h"

// Conversions of secrets, which leave no clear copy behind. A password in a SecureBuffer is UTF-16
// with a NUL at the end.

// Both throw for an invalid text.
security::WipedVector<char16_t> wipedWide(std::string_view text);
security::WipedVector<char> wipedUtf8(std::u16string_view text);

// Zeroes the source. Empty for an empty text and for one that isn't UTF-8.
SecureBuffer secureUtf8ToWide(char* text, size_t length);

// Ends with a NUL too, unless the buffer is empty. Throws for a text that isn't UTF-16.
security::WipedVector<char> secureWideToUtf8(const SecureBuffer& text);

// Reads "1=…;2=…" as text/escaped_text.h writes it. Of a repeated key the first value counts.
std::map<int, SecureBuffer> escapedSecureBufferToIdMap(const SecureBuffer& text);
