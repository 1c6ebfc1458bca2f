#pragma once

#include <openssl/evp.h>

#include <string>

#include "crypto/hash.h"

// OpenSSL's own object for an algorithm. For the other files of src/crypto only.
namespace crypto::hash {

const EVP_MD* evpDigestFor(Algorithm algorithm);  // null for an unknown one
// Throws for an unknown one, with the text that begins with the operation.
const EVP_MD* knownEvpDigest(Algorithm algorithm, const std::string& operation = {});

}  // namespace crypto::hash
