/*
 * Feeds data piece by piece into an OpenSSL digest-sign context and returns the signature or MAC
 * at the end. The constructor sets the context up, process adds to it and finish closes it.
 */
#include "crypto/sign_stream.h"

#include <openssl/evp.h>

#include <utility>

#include "crypto/openssl.h"

namespace crypto {

SignStream::SignStream(hash::Algorithm algorithm, EVP_PKEY* key, std::string purpose)
    : Stream(algorithm), m_purpose(std::move(purpose)), m_context(EVP_MD_CTX_new()) {
    if (EVP_DigestSignInit(m_context.get(), nullptr, hash::evpDigestFor(algorithm), nullptr, key) <=
        0)
        util::throwOpenSSLErrors("failed initialize digest-sign for " + m_purpose);
}

void SignStream::process(const void* data, size_t length) {
    if (EVP_DigestSignUpdate(m_context.get(), data, length) <= 0)
        util::throwOpenSSLErrors("failed updating digest for " + m_purpose);
}

util::Buffer SignStream::finish() {
    size_t size = 0;
    // With a null buffer this only reports the largest possible size and leaves the context open
    // for the real call.
    if (EVP_DigestSignFinal(m_context.get(), nullptr, &size) <= 0)
        util::throwOpenSSLErrors("failed getting size when finalizing digest for " + m_purpose);
    util::Buffer signature(size);
    if (EVP_DigestSignFinal(m_context.get(), signature.data(), &size) <= 0)
        util::throwOpenSSLErrors("failed finalizing digest for " + m_purpose);
    // The second call has set the size to the bytes really written, which can be fewer.
    signature.resize(size);
    return signature;
}

}  // namespace crypto
