/*
 * Turns a shared key and a hash algorithm into a stream that computes an HMAC. Both algorithms are
 * checked before the key is unpacked, so an unknown one throws before a clear copy of the key
 * exists.
 */
#include "crypto/mac.h"

#include <stdexcept>
#include <string>

#include "crypto/openssl.h"
#include "crypto/sign_stream.h"

namespace crypto::mac {

std::unique_ptr<hash::Stream> Engine::create(Algorithm algorithm, hash::Algorithm hashAlgorithm,
                                             const security::SecureBuffer& key) const {
    if (algorithm != Algorithm::HMAC)
        throw std::runtime_error("unimplemented MAC algorithm -- " +
                                 std::to_string(static_cast<int32_t>(algorithm)));
    hash::knownEvpDigest(hashAlgorithm);  // throws for one that we don't know
    const security::LockedVector<char> clear = key.data();
    const host::openssl::Key evpKey(EVP_PKEY_new_raw_private_key(
        EVP_PKEY_HMAC, nullptr, reinterpret_cast<const unsigned char*>(clear.data()),
        clear.size()));
    // The key object is released on return; the stream's context holds its own reference since
    // EVP_DigestSignInit.
    return std::make_unique<SignStream>(hashAlgorithm, evpKey.get(), "HMAC");
}

const Engine& engine() {
    static const Engine instance;
    return instance;
}

}  // namespace crypto::mac
