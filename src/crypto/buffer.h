#pragma once

#include <cstddef>
#include <stdexcept>
#include <string>
#include <string_view>

#include "platform/base64.h"
#include "security/wiped.h"
#include "text/hex.h"

namespace crypto::util {

// A digest, a signature or other bytes that are wiped after use.
class Buffer : public security::WipedVector<unsigned char> {
public:
    using vector::vector;
    Buffer(const void* data, size_t length)
        : vector(static_cast<const unsigned char*>(data),
                 static_cast<const unsigned char*>(data) + length) {}

    // Throws std::runtime_error for more than 10 MiB.
    std::string toHex() const {
        if (size() > 10 << 20)
            throw std::runtime_error("binLen too long [" + std::to_string(size()) + "]");
        return ::toHex(bytes());
    }
    std::string toBase64() const { return base64Encode(bytes()); }

private:
    std::string_view bytes() const { return {reinterpret_cast<const char*>(data()), size()}; }
};

}  // namespace crypto::util
