#include "security/stored_credentials.h"

#include "log/log.h"
#include "security/credential_fields.h"

using security::WipedVector;

bool SingleFieldCredential::deserialize(std::span<char>& bytes) {
    TRACE(UTIL_SECURITY_CRED, DBG2, "SingleFieldCredential::deserialize");
    return readSecureField(bytes, m_secret);
}

bool SingleFieldCredential::serialize(WipedVector<char>& bytes) const {
    TRACE(UTIL_SECURITY_CRED, DBG2, "SingleFieldCredential::serialize");
    return writeSecureField(bytes, m_secret);
}

bool PredefinedCredential::deserialize(std::span<char>& bytes) {
    TRACE(UTIL_SECURITY_CRED, DBG2, "PredefinedCredential::deserialize");
    return readCredentialString(bytes, m_name);
}

bool PredefinedCredential::serialize(WipedVector<char>& bytes) const {
    TRACE(UTIL_SECURITY_CRED, DBG2, "PredefinedCredential::serialize");
    writeCredentialString(bytes, m_name);
    return true;
}

bool PrivateKeyCredential::deserialize(std::span<char>& bytes) {
    if (!IDAndSecureFieldCredential::deserialize(bytes) || !readSecureField(bytes, m_secondSecret))
        return false;
    if (bytes.empty())
        return true;
    if (!readCredentialString(bytes, m_extraText))
        return false;
    std::string number;
    if (readCredentialString(bytes, number))
        m_extraNumber = static_cast<int64_t>(std::stoull(number));
    return true;
}

bool PrivateKeyCredential::serialize(WipedVector<char>& bytes) const {
    TRACE(UTIL_SECURITY_CRED, DBG2, "PrivateKeyCredential::serialize");
    if (!IDAndSecureFieldCredential::serialize(bytes) || !writeSecureField(bytes, m_secondSecret))
        return false;
    if (!m_extraText.empty() || m_extraNumber > 0)
        writeCredentialString(bytes, m_extraText);
    if (m_extraNumber > 0)
        writeCredentialString(bytes, std::to_string(m_extraNumber));
    return true;
}
