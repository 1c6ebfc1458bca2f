#include "security/username_password_credential.h"

#include "log/log.h"
#include "security/cloud_secret_credential.h"
#include "security/credential_fields.h"
#include "text/utf.h"

std::string IDAndSecureFieldCredential::PrintableName() const {
    return toUtf8(m_id);
}

bool IDAndSecureFieldCredential::deserialize(std::span<char>& bytes) {
    TRACE(UTIL_SECURITY_CRED, DBG2, "IDAndSecureFieldCredential::deserialize");
    return readCredentialWideString(bytes, m_id) && readSecureField(bytes, m_secret);
}

bool IDAndSecureFieldCredential::serialize(security::WipedVector<char>& bytes) const {
    TRACE(UTIL_SECURITY_CRED, DBG2, "IDAndSecureFieldCredential::serialize");
    writeCredentialString(bytes, toUtf8(m_id));
    return writeSecureField(bytes, m_secret);
}

std::shared_ptr<UsernamePasswordCredential> toUsernamePasswordCredential(
    const std::shared_ptr<ICredential>& credential) {
    if (auto user = std::dynamic_pointer_cast<UsernamePasswordCredential>(credential))
        return user;
    if (const auto* secret = dynamic_cast<const AWSStringSecretCredential*>(credential.get()))
        return decodeSecretJson(*secret);
    return nullptr;
}
