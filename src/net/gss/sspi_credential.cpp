#include "net/gss/sspi_credential.h"

#include "log/log.h"
#include "net/gss/sspi_exception.h"
#include "security/wiped.h"

namespace GSS {
namespace {

host::sspi::Use useOf(CredentialUsage usage) {
    switch (usage) {
        case InitiateOnly:
            return host::sspi::Use::Initiate;
        case AcceptOnly:
            return host::sspi::Use::Accept;
        default:
            return host::sspi::Use::Both;
    }
}

std::string checkedMechanism(const OID& mechanism) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPICredential::OIDToPackage");
    if (!isMechanism(mechanism))
        throw SSPIException(BadMech, "Unknown mechanism " + mechanism.text());
    return mechanism.der();
}

// People also write "alice@corp.example". Kerberos wants to know which part is the domain. NTLM
// takes it as one name: what stands behind the "@" needn't be the name of her domain.
std::pair<std::u16string, std::u16string> nameAndDomain(const WinntCredential& user,
                                                        const OID& mechanism) {
    std::u16string name = user.getUsername(), domain = user.getDomain();
    const size_t at = name.find(u'@');
    if (mechanism != mechNTLM() && domain.empty() && at != 0 && at != name.npos) {
        domain = name.substr(at + 1);
        name.resize(at);
    }
    return {std::move(name), std::move(domain)};
}

// For a call that may ask a server, for minutes: whoever else needs the password mustn't wait.
security::LockedVector<char16_t> clearCopy(const SecureBuffer& password) {
    const SecureBuffer::ClearTextScope clear(password);
    const std::u16string_view text = clear.wideText();
    return {text.begin(), text.end()};
}

template <class Function, class... Arguments>
host::sspi::Status acquireHandle(const Function& acquire, Arguments&&... arguments) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPICredential::AcquireHandle");
    return acquire(std::forward<Arguments>(arguments)...);
}

}  // namespace

SSPICredential::SSPICredential(const host::sspi::Functions& functions, const SSPIName& name,
                               const std::vector<OID>& mechanisms, CredentialUsage usage)
    : m_functions(functions), m_usage(usage) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPICredential::SSPICredential");
    if (mechanisms.empty())
        throw SSPIException(BadMech, "SSPICredential");
    for (const OID& mechanism : mechanisms)
        add(name, mechanism, usage);
}

SSPICredential::SSPICredential(const host::sspi::Functions& functions, WinntCredential& user,
                               const OID& mechanism, CredentialUsage usage)
    : m_functions(functions), m_usage(usage) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPICredential::SSPICredential");
    const auto& acquire = required(functions.acquireCredential,
                                   "AcquireHandle missing AcquireCredentialsHandle", Failure);
    const std::string id = checkedMechanism(mechanism);
    const auto [name, domain] = nameAndDomain(user, mechanism);
    const auto password = clearCopy(user.getPassword());
    const host::sspi::Status status = acquireHandle(
        acquire, id, useOf(usage),
        host::sspi::Identity{name, domain, {password.data(), password.size()}}, m_handle);
    if (status != host::sspi::SEC_E_OK)
        user.setLastStatus(int32_t(status));
    check(status, "AcquireHandle");
}

SSPICredential::SSPICredential(const host::sspi::Functions& functions,
                               std::unique_ptr<host::sspi::Credential> delegated)
    : m_functions(functions),
      m_handle(std::move(delegated)),
      m_isDelegated(true),
      m_usage(InitiateOnly) {}

SSPICredential::~SSPICredential() {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPICredential::~SSPICredential");
    m_handle.reset();
}

void SSPICredential::add(const SSPIName& name, const OID& mechanism, CredentialUsage usage) {
    if (m_isDelegated) {
        TRACE(UTIL_GSSAPI, DBG2, "GSS::WindowsCredential::add");
        throw SSPIException(Unavailable, "WindowsCredential::add");
    }
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPICredential::add");
    m_name = name;
    m_usage = usage;
    const auto& acquire = required(m_functions.addOwnCredential,
                                   "AcquireHandle missing AddCredentialsHandle", Failure);
    check(
        acquireHandle(acquire, name.getText(), checkedMechanism(mechanism), useOf(usage), m_handle),
        "AcquireHandle");
}

}  // namespace GSS
