#pragma once

#include <span>
#include <string>
#include <string_view>

#include "security/secure_buffer.h"
#include "security/wiped.h"

// The fields in a credential's binary form: a 32-bit count and as many bytes. Texts are UTF-8
// there. Readers take the field off the bytes; false means that it isn't whole.

bool readCredentialString(std::span<char>& bytes, std::string& text);
bool readCredentialWideString(std::span<char>& bytes, std::u16string& text);
void writeCredentialString(security::WipedVector<char>& bytes, std::string_view text);

// A secret, UTF-16 in its buffer. Its NUL at the end, if it has one, travels along. Reading zeroes
// it in the source; writing is false for a text that isn't UTF-16.
bool readSecureField(std::span<char>& bytes, SecureBuffer& secret);
bool writeSecureField(security::WipedVector<char>& bytes, const SecureBuffer& secret);
