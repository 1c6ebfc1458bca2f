#include "net/gss/sspi_credential.h"

#include "log/log.h"
#include "net/gss/sspi_exception.h"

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
    if (!isMechanism(mechanism))
        throw SSPIException(BadMech, "Unknown mechanism " + mechanism.text());
    return mechanism.der();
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
    const SecureBuffer::ClearTextScope password(user.getPassword());
    const host::sspi::Status status =
        acquire(id, useOf(usage), user.getAuthIdentity(password).value(), m_handle);
    if (status != host::sspi::SEC_E_OK)
        user.setLastStatus(int32_t(status));
    check(status, "AcquireHandle");
}

void SSPICredential::add(const SSPIName& name, const OID& mechanism, CredentialUsage usage) {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPICredential::add");
    m_name = name;
    m_usage = usage;
    const auto& acquire = required(m_functions.addOwnCredential,
                                   "AcquireHandle missing AddCredentialsHandle", Failure);
    check(acquire(name.getText(), checkedMechanism(mechanism), useOf(usage), m_handle),
          "AcquireHandle");
}

}  // namespace GSS
