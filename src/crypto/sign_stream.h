#pragma once

#include <string>

#include "crypto/hash.h"
#include "host/openssl.h"

namespace crypto {

// Signs what it is given: with an RSA key, or with the shared key of an HMAC.
class SignStream : public hash::Stream {
public:
    // The algorithm is a known one. Errors name what it does, such as "signing with RSA".
    SignStream(hash::Algorithm algorithm, EVP_PKEY* key, std::string purpose);

private:
    void process(const void* data, size_t length) override;
    util::Buffer finish() override;

    const std::string m_purpose;
    host::openssl::Owned<EVP_MD_CTX, EVP_MD_CTX_free> m_context;
};

}  // namespace crypto
