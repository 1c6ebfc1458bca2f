#pragma once

#include <memory>
#include <vector>

#include "net/gss/sspi_context.h"

namespace GSS {

// Makes what is needed to log on to a peer with the security packages of this machine.
//
//     const SSPIManager manager;
//     const auto credential = manager.createCredential(InitiateOnly, user, mechSPNEGO());
//     SSPIContext context(credential, {"HTTP/proxy", nameTypeHostBasedService()}, mechSPNEGO());
class SSPIManager {
public:
    explicit SSPIManager(const host::sspi::Functions& functions = host::sspi::functions())
        : m_functions(functions) {}

    bool isAvailable() const;
    std::vector<OID> getMechs() const;

    // Without a user, or one without a name, it is the logon of this process. Throws SSPIException
    // for a credential that isn't a user with a password.
    std::shared_ptr<SSPICredential> createCredential(CredentialUsage usage,
                                                     const std::shared_ptr<ICredential>& user,
                                                     const OID& mechanism) const;

private:
    const host::sspi::Functions& m_functions;
};

}  // namespace GSS
