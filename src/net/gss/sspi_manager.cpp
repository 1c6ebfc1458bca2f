/*
 * Turns what this machine's security packages offer into OIDs, and a user into an SSPICredential
 * for one of them. Every call goes through a function table that is kept by reference, so the
 * table must outlive the manager, and a later change to it takes effect.
 */
#include "net/gss/sspi_manager.h"

#include "log/log.h"
#include "net/gss/sspi_exception.h"

namespace GSS {

bool SSPIManager::isAvailable() const {
    return m_functions.acquireCredential && m_functions.initializeContext;
}

std::vector<OID> SSPIManager::getMechs() const {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIManager::getMechs");
    std::vector<OID> known;
    if (!m_functions.mechanisms)
        return known;
    for (const std::string& id : m_functions.mechanisms()) {
        const OID mechanism = OID::fromDer(id);
        if (isMechanism(mechanism))
            known.push_back(mechanism);
        // One Kerberos package yields two entries, as peers may name it by either identifier.
        if (mechanism == mechKerberos())
            known.push_back(mechKerberosMicrosoft());
    }
    return known;
}

std::shared_ptr<SSPICredential> SSPIManager::createCredential(
    CredentialUsage usage, const std::shared_ptr<ICredential>& user, const OID& mechanism) const {
    TRACE(UTIL_GSSAPI, DBG2, "GSS::SSPIManager::createCredential");
    const auto winnt = toWinntCredential(user);
    if (user && !winnt)
        throw SSPIException(host::sspi::SEC_E_UNKNOWN_CREDENTIALS,
                            "Unknown/Unsupported Credentials");
    // An empty SSPIName stands for the logon of this process.
    if (!winnt || winnt->getUsername().empty())
        return std::make_shared<SSPICredential>(m_functions, SSPIName(), std::vector{mechanism},
                                                usage);
    return std::make_shared<SSPICredential>(m_functions, *winnt, mechanism, usage);
}

}  // namespace GSS
