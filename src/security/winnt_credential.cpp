#include "security/winnt_credential.h"

#include "log/log.h"
#include "nls/text.h"
#include "security/credential_fields.h"
#include "text/utf.h"

namespace {

// How to show the certificate with that hash.
std::string ownerOf(std::string_view hash) {
    const auto certificate = host::personalCertificate(hash);
    if (certificate.code() == host::Error::NotFound)
        return TR("Unknown - unable to locate certificate in \"%s\"", host::personalStoreName);
    if (!certificate)
        return TR("Unknown - Error opening store");
    const auto& [name, issuer, principalName, der] = *certificate;
    for (const auto& [what, value] :
         {std::pair("common name", &name), std::pair("issuer common name", &issuer),
          std::pair("user principal name", &principalName)})
        if (value->empty())
            LOGF(UTIL_SECURITY_CRED, INFO, "Unable to determine %s - %s (%d)", what,
                 host::errorText(host::Error::NotFound).c_str(), int(host::Error::NotFound));
    const std::string names = name.empty() || issuer.empty() ? "" : name + " - " + issuer;
    if (principalName.empty())
        return names.empty() ? TR("Unknown certificate") : names;
    return names.empty() ? principalName : principalName + " (" + names + ")";
}

}  // namespace

std::pair<std::u16string_view, std::u16string_view> WinntCredential::splitUsername() const {
    const std::u16string_view name = id();
    const size_t backslash = name.find(u'\\');
    if (backslash == name.npos)
        return {m_domain, name};
    return {name.substr(0, backslash), name.substr(backslash + 1)};
}

std::string WinntCredential::PrintableName() const {
    TRACE(UTIL_SECURITY_CRED, DBG2, "WinntCredential::PrintableName");
    const auto [domain, user] = splitUsername();
    return domain.empty() ? toUtf8(user) : toUtf8(domain) + '\\' + toUtf8(user);
}

std::u16string WinntCredential::getUsername() const {
    return std::u16string(splitUsername().second);
}

std::u16string WinntCredential::getDomain() const {
    return std::u16string(splitUsername().first);
}

std::optional<host::sspi::Identity> WinntCredential::getAuthIdentity(
    const SecureBuffer::ClearTextScope& password) const {
    const auto [domain, user] = splitUsername();
    if (user.empty())
        return std::nullopt;
    return host::sspi::Identity{user, domain, password.wideText()};
}

bool WinntCredential::deserialize(std::span<char>& bytes) {
    TRACE(UTIL_SECURITY_CRED, DBG2, "WinntCredential::deserialize");
    return UsernamePasswordCredential::deserialize(bytes) &&
           readCredentialWideString(bytes, m_domain);
}

bool WinntCredential::serialize(security::WipedVector<char>& bytes) const {
    TRACE(UTIL_SECURITY_CRED, DBG2, "WinntCredential::serialize");
    const bool written = UsernamePasswordCredential::serialize(bytes);
    writeCredentialString(bytes, toUtf8(m_domain));
    return written;
}

std::string WinXPCredential::PrintableName() const {
    TRACE(UTIL_SECURITY_CRED, DBG2, "WinXPCredential::crackUsername");
    const std::string username = toUtf8(id());
    if (!host::isMarshalled(username))
        return WinntCredential::PrintableName();
    const auto name = host::unmarshal(username);
    if (!name) {
        LOGF(UTIL_SECURITY_CRED, FATAL_ERROR, "Unable to unmarshal credentials - %u (%s)",
             name.code(), host::errorText(name.code()).c_str());
        return "";
    }
    switch (name->kind) {
        case host::MarshalledName::User:
            return name->value;
        case host::MarshalledName::Certificate:
            return ownerOf(name->value);
        case host::MarshalledName::Other:
            break;
    }
    return TR("Unknown/Unsupported credential");
}

bool WinXPCredential::isValid() const {
    return !host::isMarshalled(toUtf8(id()));
}

bool WinXPCredential::isCertificate() const {
    const auto name = host::unmarshal(toUtf8(id()));
    return name && name->kind == host::MarshalledName::Certificate;
}

std::string WinXPCredential::getCertificate() const {
    if (!isCertificate())
        return {};
    const auto certificate = host::personalCertificate(host::unmarshal(toUtf8(id()))->value);
    return certificate ? certificate->der : std::string();
}

std::shared_ptr<WinntCredential> toWinntCredential(const std::shared_ptr<ICredential>& credential) {
    if (!credential)
        return nullptr;
    if (auto winnt = std::dynamic_pointer_cast<WinntCredential>(credential))
        return winnt;
    if (const auto user = toUsernamePasswordCredential(credential))
        return std::make_shared<WinntCredential>(user->getUsername(), user->getPassword(), u"");
    LOG(UTIL, ERROR) << "Cannot convert credential type [" << credential->getType()
                     << "] to a WinntCredential";
    return nullptr;
}
