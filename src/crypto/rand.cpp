/*
 * Fills buffers of any length with random bytes from OpenSSL.
 */
#include "crypto/rand.h"

#include <openssl/rand.h>

#include <algorithm>
#include <climits>

#include "crypto/openssl.h"

namespace crypto::rand {

void* Engine::fill(void* buffer, size_t length) const {
    auto* at = static_cast<unsigned char*>(buffer);
    while (length > 0) {
        // RAND_bytes takes an int, so a longer buffer is filled in pieces of at most INT_MAX
        // bytes. A length of 0 skips the loop.
        const size_t count = std::min<size_t>(length, INT_MAX);
        if (RAND_bytes(at, static_cast<int>(count)) != 1)
            util::throwOpenSSLErrors("failed to generate random bytes");
        at += count;
        length -= count;
    }
    return buffer;
}

const Engine& engine() {
    static const Engine instance;
    return instance;
}

}  // namespace crypto::rand
