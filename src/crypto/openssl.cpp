#include "crypto/openssl.h"

#include <openssl/err.h>

#include <stdexcept>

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

const EVP_MD* evpDigestFor(Algorithm algorithm) {
    switch (algorithm) {
        case Algorithm::MD5:
            return EVP_md5();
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
