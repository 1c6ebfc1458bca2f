/*
 * Offers message authentication codes through one shared engine without state, which hands out a
 * new stream for each call, owned by the caller.
 */
#pragma once

#include <memory>

#include "crypto/hash.h"
#include "security/storable_secure_buffer.h"

namespace crypto::mac {

enum class Algorithm : int32_t { HMAC = 1 };

class Engine {
public:
    // Throws std::runtime_error for an unknown algorithm.
    std::unique_ptr<hash::Stream> create(Algorithm algorithm, hash::Algorithm hashAlgorithm,
                                         const security::SecureBuffer& key) const;
};

const Engine& engine();

}  // namespace crypto::mac
