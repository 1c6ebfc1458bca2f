#include "crypto/asymmetric.h"

#include <openssl/rsa.h>

#include <optional>

#include "crypto/openssl.h"
#include "crypto/sign_stream.h"

namespace crypto::asymmetric {

namespace {

using host::openssl::ErrorScope;
using host::openssl::Key;
using host::openssl::Owned;

const EVP_MD* digestFor(hash::Algorithm algorithm) {
    const EVP_MD* digest = hash::evpDigestFor(algorithm);
    if (!digest)
        util::throwOpenSSLErrors("unimplemented digest algorithm (" +
                                 std::to_string(static_cast<int32_t>(algorithm)) + ")");
    return digest;
}

Key decodePublicKey(const std::string& bytes) {
    Key key = host::openssl::decode<Key>(d2i_PUBKEY, bytes);
    if (!key)
        util::throwOpenSSLErrors("failed to decode RSA public key for verifying with RSA");
    return key;
}

class RsaVerifyStream : public VerifyStream {
public:
    RsaVerifyStream(hash::Algorithm algorithm, const util::Buffer& signature, EVP_PKEY* key)
        : VerifyStream(algorithm), m_signature(signature), m_context(EVP_MD_CTX_new()) {
        if (EVP_DigestVerifyInit(m_context.get(), nullptr, digestFor(algorithm), nullptr, key) <= 0)
            util::throwOpenSSLErrors("failed initialize digest-verify for verifying with RSA");
    }

    VerifyStream& update(const void* data, size_t length) override {
        if (!m_verdict && EVP_DigestVerifyUpdate(m_context.get(), data, length) <= 0)
            util::throwOpenSSLErrors("failed updating digest for verifying with RSA");
        return *this;
    }

    bool verify() override {
        if (m_verdict)
            return *m_verdict;
        const ErrorScope errors;  // a signature that doesn't match leaves some
        const int result =
            EVP_DigestVerifyFinal(m_context.get(), m_signature.data(), m_signature.size());
        if (result != 0 && result != 1)
            util::throwOpenSSLErrors("failed finalizing digest for verify with RSA");
        m_verdict = result == 1;
        return *m_verdict;
    }

private:
    const util::Buffer m_signature;
    const Owned<EVP_MD_CTX, EVP_MD_CTX_free> m_context;
    std::optional<bool> m_verdict;
};

}  // namespace

std::tuple<std::string, security::SecureBuffer> Engine::createRSAKeyPair(unsigned bits) const {
    const auto fail = [bits](const std::string& step) {
        util::throwOpenSSLErrors("failed to " + step + " RSA keypair of " + std::to_string(bits) +
                                 " bits");
    };
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(
        EVP_PKEY_CTX_new_id(EVP_PKEY_RSA, nullptr));
    if (EVP_PKEY_keygen_init(context.get()) <= 0)
        fail("init pctx when generating");
    if (EVP_PKEY_CTX_set_rsa_keygen_bits(context.get(), int(bits)) <= 0)
        fail("configure the number of bits when generating");
    EVP_PKEY* generated = nullptr;
    if (EVP_PKEY_generate(context.get(), &generated) <= 0)
        fail("generate");
    const Key key(generated);
    security::LockedVector<char> privateKey(i2d_PrivateKey(key.get(), nullptr));
    auto* at = reinterpret_cast<unsigned char*>(privateKey.data());
    i2d_PrivateKey(key.get(), &at);
    return {host::openssl::encode(i2d_PUBKEY, key.get()),
            security::SecureBuffer(privateKey.data(), privateKey.size(), 'p')};
}

std::unique_ptr<hash::Stream> Engine::createSignStream(
    hash::Algorithm algorithm, const security::SecureBuffer& privateKey) const {
    digestFor(algorithm);  // throws for one that we don't know
    const security::LockedVector<char> clear = privateKey.data();
    const auto decodeRsa = [](EVP_PKEY** key, const unsigned char** bytes, long size) {
        return d2i_PrivateKey(EVP_PKEY_RSA, key, bytes, size);
    };
    const Key key = host::openssl::decode<Key>(+decodeRsa, {clear.data(), clear.size()});
    if (!key)
        util::throwOpenSSLErrors("failed to decode RSA private key for signing with RSA");
    return std::make_unique<SignStream>(algorithm, key.get(), "signing with RSA");
}

std::unique_ptr<VerifyStream> Engine::createVerifyStream(hash::Algorithm algorithm,
                                                         const util::Buffer& signature,
                                                         const std::string& publicKey) const {
    return std::make_unique<RsaVerifyStream>(algorithm, signature,
                                             decodePublicKey(publicKey).get());
}

bool Engine::verifySignature(const void* data, size_t length, hash::Algorithm algorithm,
                             const util::Buffer& signature, const std::string& publicKey) const {
    return createVerifyStream(algorithm, signature, publicKey)->update(data, length).verify();
}

bool Engine::isSignatureOf(const util::Buffer& signature, const std::string& publicKey) const {
    const ErrorScope errors;
    const Key key = decodePublicKey(publicKey);
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(key.get(), nullptr));
    size_t size = 0;
    return EVP_PKEY_verify_recover_init(context.get()) == 1 &&
           EVP_PKEY_verify_recover(context.get(), nullptr, &size, signature.data(),
                                   signature.size()) == 1 &&
           EVP_PKEY_verify_recover(context.get(), util::Buffer(size).data(), &size,
                                   signature.data(), signature.size()) == 1;
}

const Engine& engine() {
    static const Engine instance;
    return instance;
}

}  // namespace crypto::asymmetric
