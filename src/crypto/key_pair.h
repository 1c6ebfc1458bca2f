#pragma once

#include <cstdint>
#include <string>
#include <system_error>
#include <vector>

#include "host/openssl.h"
#include "platform/guid.h"
#include "runtime/clocks.h"
#include "security/secure_buffer.h"

namespace crypto {

// What key pairs and their registry fail with. The texts may reach the appliance.
enum class Error {
    KeyCreation = 2,
    KeyExpired = 4,
    Encryption = 10,
    Decryption = 11,
    DuplicateKey = 12,
    NoKeyPair = 15,
    ExportFormat = 16,
    KeyAddition = 18,
};

const std::error_category& crypto_category();
std::error_code make_error_code(Error error);

}  // namespace crypto

template <>
struct std::is_error_code_enum<crypto::Error> : std::true_type {};

namespace crypto::key {

// What a certificate says of its owner. Empty texts aren't in it.
struct KeyPairParams {
    std::string commonName;
    std::string locality;
    std::string state;
    std::string organization;
    std::string organizationalUnit;
    std::string country;
    std::string street;
    CGuid serial = CGuid::generate();
    int32_t keyBits = 2048;
    int32_t ttlSeconds = 120;  // at most 120 count
};

// An RSA key that lives for two minutes at most, with a certificate for those who want to send us
// a secret. It never changes, so threads may share it. Failures throw std::system_error.
class KeyPair {
public:
    explicit KeyPair(const KeyPairParams& params);

    bool isExpired() const;
    clocks::Seconds secondsRemaining() const;

    // As the certificate has it, the last byte first.
    std::vector<uint8_t> serialNumber() const;

    // "CN=id, L=company,O=host". Empty when the key has expired.
    std::string subject() const;

    // 0 is the certificate itself (DER), 1 a PKCS #7 message that carries it. Not for an expired
    // key.
    std::string exportCertificate(unsigned format) const;

    // Opens a CMS message for this key. Not with an expired one.
    SecureBuffer decrypt(const std::string& message) const;

    // Makes a CMS message for the owner of the certificate that the other message carries. He must
    // have an RSA key of 2048 bits.
    std::string encrypt(const std::string& recipient, const void* data, size_t length) const;

private:
    void requireLife() const;

    KeyPairParams m_params;
    clocks::Seconds m_expiresAt;
    host::openssl::Key m_key;
    host::openssl::Certificate m_certificate;
};

}  // namespace crypto::key
