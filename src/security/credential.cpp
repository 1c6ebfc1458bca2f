#include "security/credential.h"

#include <array>
#include <boost/endian/conversion.hpp>

#include "log/log.h"
#include "security/cloud_secret_credential.h"
#include "security/stored_credentials.h"
#include "security/winnt_credential.h"

using security::WipedVector;

namespace {

constexpr size_t typeSize = 4;

template <class Credential>
std::shared_ptr<ICredential> make() {
    return std::make_shared<Credential>();
}

std::shared_ptr<ICredential> makeCredential(uint32_t type) {
    // From type 1 on.
    constexpr std::array factories = {make<UsernamePasswordCredential>,
                                      make<WinntCredential>,
                                      make<WinXPCredential>,
                                      make<WinVistaCredential>,
                                      make<Win7Credential>,
                                      make<PasswordCredential>,
                                      make<PredefinedCredential>,
                                      make<SSHPrivateKeyCredential>,
                                      make<OpaqueTokenCredential>,
                                      make<X509ClientAuthCredential>,
                                      make<AWSStringSecretCredential>,
                                      make<AWSBinarySecretCredential>};
    return type - 1 < factories.size() ? factories[type - 1]() : nullptr;
}

}  // namespace

SecureBuffer ICredential::Serialize(const std::shared_ptr<ICredential>& credential) {
    TRACE(UTIL_SECURITY_CRED, DBG2, "ICredential::Serialize");
    WipedVector<char> bytes(typeSize);
    boost::endian::store_little_s32(reinterpret_cast<unsigned char*>(bytes.data()),
                                    credential->getType());
    if (!credential->serialize(bytes))
        return {};
    return SecureBuffer::fromBytes(bytes.data(), bytes.size());
}

std::shared_ptr<ICredential> ICredential::Deserialize(const SecureBuffer& buffer) {
    TRACE(UTIL_SECURITY_CRED, DBG2, "ICredential::Deserialize");
    const SecureBuffer::ClearTextScope clear(buffer);
    if (buffer.size() <= typeSize)
        return nullptr;
    const uint32_t type = boost::endian::load_little_u32(buffer.data());
    auto credential = makeCredential(type);
    if (!credential) {
        LOGF(UTIL_SECURITY_CRED, FATAL_ERROR, "Unsupported credential type: %u", type);
        return nullptr;
    }
    std::span fields(reinterpret_cast<char*>(buffer.data()) + typeSize, buffer.size() - typeSize);
    return credential->deserialize(fields) ? credential : nullptr;
}

std::shared_ptr<WinntCredential> ICredential::SecureBufferTo(const SecureBuffer& buffer) {
    if (buffer.size() == 0)
        return nullptr;
    LOG(UTIL, INFO) << "ICredential::SecureBufferTo: Converting ICredential in SecureBuffer to "
                       "WinNTCredentialRef";
    const SecureBuffer::ClearTextScope clear(buffer);
    if (buffer.size() < typeSize)
        return nullptr;
    const auto type = boost::endian::load_little_s32(buffer.data());
    if (!makeCredential(type)) {
        LOG(UTIL, ERROR) << "Un-excepted credential type: " << type;
        return nullptr;
    }
    return toWinntCredential(Deserialize(buffer));
}
