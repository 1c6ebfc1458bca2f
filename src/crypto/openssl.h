#pragma once

#include <openssl/evp.h>

#include <string>

#include "crypto/hash.h"

// What the files of src/crypto share when they call OpenSSL. For others there is host/openssl.h.

namespace crypto::util {

// For a call that has failed: logs why, empties the thread's error queue and throws
// std::runtime_error with the message and the latest reason.
[[noreturn]] void throwOpenSSLErrors(std::string message);

}  // namespace crypto::util

namespace crypto::hash {

const EVP_MD* evpDigestFor(Algorithm algorithm);  // null for an unknown one
// Throws for an unknown one, with the text that begins with the operation.
const EVP_MD* knownEvpDigest(Algorithm algorithm, const std::string& operation = {});

}  // namespace crypto::hash
