#pragma once

#include <memory>
#include <string>
#include <tuple>

#include "crypto/hash.h"
#include "security/storable_secure_buffer.h"

// Signatures with RSA keys (PKCS #1 v1.5). Keys are in binary form (DER): a public one as
// SubjectPublicKeyInfo, a private one as PKCS #1 or PKCS #8. Failures throw std::runtime_error.
namespace crypto::asymmetric {

class VerifyStream {
public:
    virtual ~VerifyStream() = default;

    hash::Algorithm algorithm() const { return m_algorithm; }

    virtual VerifyStream& update(const void* data, size_t length) = 0;
    // Gives the same answer each time; what comes after the first call doesn't count.
    virtual bool verify() = 0;

protected:
    explicit VerifyStream(hash::Algorithm algorithm) : m_algorithm(algorithm) {}

private:
    const hash::Algorithm m_algorithm;
};

class Engine {
public:
    // The public and the private key.
    std::tuple<std::string, security::SecureBuffer> createRSAKeyPair(unsigned bits) const;

    // final() gives the signature.
    std::unique_ptr<hash::Stream> createSignStream(hash::Algorithm algorithm,
                                                   const security::SecureBuffer& privateKey) const;

    std::unique_ptr<VerifyStream> createVerifyStream(hash::Algorithm algorithm,
                                                     const util::Buffer& signature,
                                                     const std::string& publicKey) const;
    bool verifySignature(const void* data, size_t length, hash::Algorithm algorithm,
                         const util::Buffer& signature, const std::string& publicKey) const;

    // Whether the key's owner has made the signature, whatever he signed. Tells changed data from
    // a signature of somebody else.
    bool isSignatureOf(const util::Buffer& signature, const std::string& publicKey) const;
};

const Engine& engine();

}  // namespace crypto::asymmetric
