#include "crypto/buffer.h"

#include <stdexcept>

#include "platform/base64.h"

namespace crypto::util {

std::string hexEncode(const void* data, size_t length) {
    if (length > 10 << 20)
        throw std::runtime_error("binLen too long [" + std::to_string(length) + "]");
    constexpr char digits[] = "0123456789abcdef";
    const auto* bytes = static_cast<const unsigned char*>(data);
    std::string text(2 * length, '\0');
    for (size_t i = 0; i < length; ++i) {
        text[2 * i] = digits[bytes[i] >> 4];
        text[2 * i + 1] = digits[bytes[i] & 15];
    }
    return text;
}

std::string base64Encode(const void* data, size_t length) {
    return ::base64Encode({static_cast<const char*>(data), length});
}

}  // namespace crypto::util
