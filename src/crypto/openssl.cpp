#include "crypto/openssl.h"

#include <openssl/err.h>

#include <stdexcept>

#include "host/openssl.h"
#include "log/log.h"

namespace crypto::util {

void throwOpenSSLErrors(std::string message) {
    LOG(CRYPTO, ERROR) << "OpenSSL errors: ";
    unsigned long latest = 0;
    char text[256] = "";
    const char *file, *data;
    int line;
    while (const unsigned long error = ERR_get_error_all(&file, &line, nullptr, &data, nullptr)) {
        latest = error;
        ERR_error_string_n(error, text, sizeof text);
        LOG(CRYPTO, ERROR) << "  Error: " << text << ':' << file << ':' << line << ':' << data;
    }
    if (latest != 0)
        message += " : (" + std::to_string(static_cast<int>(latest)) + ") " + text;
    throw std::runtime_error(message);
}

}  // namespace crypto::util

namespace crypto::hash {

namespace {

// It only tells things apart here. So where the system allows nothing but what FIPS has approved,
// it comes from a library context that doesn't know of that. MACs and signatures stay without it
// there.
const EVP_MD* md5() {
    const host::openssl::ErrorScope errors;
    const host::openssl::Owned<EVP_MD, EVP_MD_free> allowed(EVP_MD_fetch(nullptr, "MD5", nullptr));
    if (allowed)
        return EVP_md5();
    static const EVP_MD* const own = EVP_MD_fetch(OSSL_LIB_CTX_new(), "MD5", nullptr);
    return own;
}

}  // namespace

const EVP_MD* evpDigestFor(Algorithm algorithm) {
    switch (algorithm) {
        case Algorithm::MD5:
            return md5();
        case Algorithm::SHA1:
            return EVP_sha1();
        case Algorithm::SHA224:
            return EVP_sha224();
        case Algorithm::SHA256:
            return EVP_sha256();
        case Algorithm::SHA384:
            return EVP_sha384();
        case Algorithm::SHA512:
            return EVP_sha512();
    }
    return nullptr;
}

const EVP_MD* knownEvpDigest(Algorithm algorithm, const std::string& operation) {
    const EVP_MD* digest = evpDigestFor(algorithm);
    if (!digest)
        throw std::runtime_error(operation + "unimplemented hash algorithm -- " +
                                 std::to_string(static_cast<int32_t>(algorithm)));
    return digest;
}

}  // namespace crypto::hash
