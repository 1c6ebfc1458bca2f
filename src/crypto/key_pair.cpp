/*
 * Makes short-lived RSA keys with self-signed certificates, and opens and makes CMS messages with
 * them. The constructor does all the work that changes a key pair; the other methods only read it.
 * A peer encrypts to the exported certificate and decrypt() opens the result, while encrypt() goes
 * the other way with a certificate taken from the peer's message. Failures of OpenSSL become Win32
 * error codes through require(), and the rules of this code itself, such as expiry, use the error
 * category defined at the top.
 */
#include "crypto/key_pair.h"

#include <openssl/pkcs7.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <climits>
#include <iterator>

#include "log/log.h"
#include "platform/error_category.h"
#include "security/wiped.h"

namespace crypto {

namespace {

// By code. Not all of them occur.
constexpr const char* messages[] = {
    "Succeeded",
    "Failed to create key pair, unable to create key expire timer",
    "Failed to create key pair",
    "Failed to export public key",
    "Key has expired",
    "Failed to decode user name from credential string",
    "Failed to decode password from credential string",
    "Error encountered decoding credential",
    "Invalid credential",
    "OVCP Internal error occurred",
    "Failed to encrypt credential information",
    "Failed to decrypt encrypted credential information",
    "Duplicate key",
    "Failed to export public certificate",
    "Recipient certificate has expired",
    "No key pair found",
    "Unsupported certificate export format",
    "Function not implemented",
    "Failed to add key pair",
    "Failed to delete key pair",
};

class Category : public std::error_category {
public:
    const char* name() const noexcept override { return "crypto"; }
    std::string message(int code) const override {
        // The code is the index, so the order of the texts must match the numbers of Error:
        // KeyExpired is 4 and finds "Key has expired".
        return code >= 0 && code < std::ssize(messages) ? messages[code] : "Unknown";
    }
};

}  // namespace

const std::error_category& crypto_category() {
    // Never destroyed, so error codes still have their category while the program shuts down.
    // There must be one object only, since categories are compared by address.
    static const Category& category = *new Category;
    return category;
}

// std::system_error finds this function through the is_error_code_enum specialization, which is
// why an Error can be thrown without naming the category.
std::error_code make_error_code(Error error) {
    return {int(error), crypto_category()};
}

}  // namespace crypto

namespace crypto::key {

namespace {

using host::openssl::Certificate;
using host::openssl::Certificates;
using host::openssl::decode;
using host::openssl::encode;
using host::openssl::ErrorScope;
using host::openssl::Key;
using host::openssl::Message;
using host::openssl::Owned;
using host::openssl::Stream;

constexpr int32_t longestLife = 120;

// Both the certificate and subject() walk this table, so its order is the order of the fields in
// each.
constexpr struct {
    int attribute;
    const char* name;
    std::string KeyPairParams::* value;
    const char* separator;
} subjectFields[] = {
    {NID_commonName, "CN", &KeyPairParams::commonName, ", "},
    {NID_localityName, "L", &KeyPairParams::locality, ","},
    {NID_stateOrProvinceName, "ST", &KeyPairParams::state, ","},
    {NID_organizationName, "O", &KeyPairParams::organization, ","},
    {NID_organizationalUnitName, "OU", &KeyPairParams::organizationalUnit, ","},
    {NID_countryName, "C", &KeyPairParams::country, ","},
    {NID_streetAddress, "STREET", &KeyPairParams::street, ","},
};

void require(bool success, host::ErrorCode error, const char* step) {
    if (!success)
        throw std::system_error(misc::win32::makeWin32ErrorCode(error), step);
}

bool setSerial(X509* certificate, const CGuid::Bytes& serial) {
    // The first byte of the GUID becomes the highest of the number. serialNumber() gives the same
    // bytes from the lowest up.
    const Owned<BIGNUM, BN_free> number(BN_bin2bn(serial.data(), serial.size(), nullptr));
    return number && BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate));
}

bool setNames(X509* certificate, const KeyPairParams& params) {
    // This pointer leads into the certificate, so entries added to it need no setting afterwards.
    // The issuer is a copy of the finished subject, so it has to come last.
    X509_NAME* subject = X509_get_subject_name(certificate);
    for (const auto& [attribute, name, value, separator] : subjectFields) {
        const std::string& text = params.*value;
        // Naming the type keeps the library from refusing texts that are longer than usual.
        if (!text.empty() &&
            !X509_NAME_add_entry_by_NID(subject, attribute, V_ASN1_UTF8STRING,
                                        reinterpret_cast<const unsigned char*>(text.data()),
                                        static_cast<int>(text.size()), -1, 0))
            return false;
    }
    return X509_set_issuer_name(certificate, subject);
}

// From the start of this day until a minute before the end of the next (UTC), so that clocks may
// differ and nothing tells how long the key lives.
bool setValidity(X509* certificate) {
    // With a day of 86400 seconds, a clock at 1000000 gives a start of 950400 and an end of
    // 1123140.
    const int64_t now = clocks::wallSeconds();
    const int64_t start = now - now % clocks::aDay;
    return ASN1_TIME_set(X509_getm_notBefore(certificate), start) &&
           ASN1_TIME_set(X509_getm_notAfter(certificate), start + 2 * clocks::aDay - 60);
}

Certificate makeCertificate(EVP_PKEY* key, const KeyPairParams& params) {
    Certificate certificate(X509_new());
    // Stops at the first step that fails. Signing comes last because the signature covers
    // everything set before it; the key signs its own certificate.
    const bool made = certificate && X509_set_version(certificate.get(), X509_VERSION_3) &&
                      setSerial(certificate.get(), params.serial.bytes()) &&
                      setNames(certificate.get(), params) && setValidity(certificate.get()) &&
                      X509_set_pubkey(certificate.get(), key) &&
                      X509_sign(certificate.get(), key, EVP_sha256());
    return made ? std::move(certificate) : nullptr;
}

}  // namespace

KeyPair::KeyPair(const KeyPairParams& params) : m_params(params) {
    // A request for 300 seconds becomes 120 and is logged. One for -5 becomes 0 without a line in
    // the log.
    const int32_t life = std::clamp(params.ttlSeconds, 0, longestLife);
    if (life < params.ttlSeconds)
        LOG(NONE, INFO) << "Certificate TTL seconds clamped to " << longestLife;
    // The life starts before the key is generated, so the time that takes is part of it.
    m_expiresAt = clocks::wallSeconds() + life;

    const ErrorScope errors;
    m_key.reset(EVP_RSA_gen(params.keyBits));
    require(bool(m_key), host::Error::KeyUnusable, "Failed to create CNG signature key");
    m_certificate = makeCertificate(m_key.get(), params);
    require(bool(m_certificate), host::Error::KeyUnusable, "CryptSignAndEncodeCertificate failed");
}

// The last second still counts: with an expiry at 1000 the key works at 1000, where
// secondsRemaining() is already 0, and has expired at 1001.
bool KeyPair::isExpired() const {
    return m_expiresAt < clocks::wallSeconds();
}

clocks::Seconds KeyPair::secondsRemaining() const {
    return std::max<int64_t>(m_expiresAt - clocks::wallSeconds(), 0);
}

void KeyPair::requireLife() const {
    if (isExpired())
        throw std::system_error(Error::KeyExpired);
}

std::vector<uint8_t> KeyPair::serialNumber() const {
    const CGuid::Bytes& serial = m_params.serial.bytes();
    return {serial.rbegin(), serial.rend()};
}

std::string KeyPair::subject() const {
    std::string text;
    if (isExpired())
        return text;
    for (const auto& [attribute, name, value, separator] : subjectFields) {
        if (!(m_params.*value).empty())
            text += std::string(name) + '=' + m_params.*value + separator;
    }
    // When no field is set the text is empty, and the maximum keeps 0 - 1 from wrapping round to a
    // huge length.
    return text.substr(0, std::max<size_t>(text.size(), 1) - 1);
}

std::string KeyPair::exportCertificate(unsigned format) const {
    // Expiry is tested before the format, so an expired key gives KeyExpired even for an unknown
    // format.
    requireLife();
    if (format == 0)
        return encode(i2d_X509, m_certificate.get());
    if (format != 1)
        throw std::system_error(Error::ExportFormat);

    const ErrorScope errors;
    const Owned<PKCS7, PKCS7_free> message(PKCS7_new());
    // A signed message without content or signers, used only to carry the certificate; encrypt()
    // reads its recipient from a message of this kind. The type has to be set before the content,
    // and the content before it can be marked as detached.
    require(message && PKCS7_set_type(message.get(), NID_pkcs7_signed) &&
                PKCS7_content_new(message.get(), NID_pkcs7_data) &&
                PKCS7_set_detached(message.get(), 1) &&
                PKCS7_add_certificate(message.get(), m_certificate.get()),
            host::Error::Undecodable, "CertSaveStore failed");
    return encode(i2d_PKCS7, message.get());
}

SecureBuffer KeyPair::decrypt(const std::string& message) const {
    requireLife();
    const ErrorScope errors;
    const auto envelope = decode<Message>(d2i_CMS_ContentInfo, message);
    require(bool(envelope), host::Error::Undecodable, "CryptMsgUpdate failed.");
    // The certificate selects the entry meant for this key among the recipients of the message.
    require(CMS_decrypt_set1_pkey(envelope.get(), m_key.get(), m_certificate.get()) == 1,
            host::Error::ObjectNotFound, "Failed to decrypt message.");

    // CMS_decrypt() would leave the clear bytes on the stack.
    const Stream content(CMS_dataInit(envelope.get(), nullptr));
    // The clear text can't be longer than the message that holds it, so this buffer never has to
    // grow and leave a copy behind.
    security::LockedVector<char> clear(message.size());
    size_t size = 0;
    int count;
    while ((count = BIO_read(content.get(), clear.data() + size,
                             static_cast<int>(clear.size() - size))) > 0)
        size += count;
    // BIO_read() also ends with 0 when the last block doesn't decrypt properly. Only the cipher
    // status shows that, so it is asked before any bytes are handed out.
    require(count == 0 && BIO_get_cipher_status(content.get()) == 1, host::Error::Undecodable,
            "CryptMsgGetParam failed.");
    return SecureBuffer::fromBytes(clear.data(), size);
}

// Uses neither the key nor the certificate of this object, so it also works after they have
// expired.
std::string KeyPair::encrypt(const std::string& recipient, const void* data, size_t length) const {
    const ErrorScope errors;
    const auto carrier = decode<Message>(d2i_CMS_ContentInfo, recipient);
    require(bool(carrier), host::Error::Undecodable, "Failed adding CMS data to decode context");
    const Certificates certificates(CMS_get1_certs(carrier.get()));
    // Only the first certificate counts. For a message without any this gives null, which the next
    // check reports. The pointer belongs to the list above, which must outlive its use.
    X509* certificate = sk_X509_value(certificates.get(), 0);
    require(certificate, host::Error::ObjectNotFound,
            "Failed to read recipient certificate from decode context");

    const EVP_PKEY* key = X509_get0_pubkey(certificate);
    // The length is tested before the type, so an elliptic curve key of 256 bits is reported for
    // its length. The second message is left for other kinds of key with 2048 bits.
    if (!key || EVP_PKEY_get_bits(key) != 2048)
        throw std::system_error(Error::Encryption,
                                "Recipient certificate does not have the correct key length");
    if (!EVP_PKEY_is_a(key, "RSA"))
        throw std::system_error(Error::Encryption,
                                "Unsupported algorithm type for recipient certificate");

    const Message envelope(CMS_EnvelopedData_create(EVP_aes_256_cbc()));
    const Stream content(BIO_new_mem_buf(data, static_cast<int>(length)));
    // The content goes into the message itself. With no flags the recipient is named by issuer and
    // serial number, so key pairs with equal names are told apart by their serials.
    require(envelope && CMS_set_detached(envelope.get(), 0) &&
                CMS_add1_recipient_cert(envelope.get(), certificate, 0),
            host::Error::KeyUnusable, "Failed to create enveloped crypt msg.");
    // Without CMS_BINARY the data would be treated as text and its line ends changed.
    require(length <= INT_MAX && CMS_final(envelope.get(), content.get(), nullptr, CMS_BINARY),
            host::Error::Undecodable, "CryptMsgUpdate failed.");
    return encode(i2d_CMS_ContentInfo, envelope.get());
}

}  // namespace crypto::key
