#pragma once

#include <cstddef>
#include <string>

#include "security/wiped.h"

namespace crypto::util {

// Both take any bytes. Hexadecimal digits are lower case; more than 10 MiB throw
// std::runtime_error.
std::string hexEncode(const void* data, size_t length);
std::string base64Encode(const void* data, size_t length);

// A digest, a signature or other bytes that are wiped after use.
class Buffer : public security::WipedVector<unsigned char> {
public:
    using vector::vector;
    Buffer(const void* data, size_t length)
        : vector(static_cast<const unsigned char*>(data),
                 static_cast<const unsigned char*>(data) + length) {}

    std::string toHex() const { return hexEncode(data(), size()); }
    std::string toBase64() const { return base64Encode(data(), size()); }
};

}  // namespace crypto::util
