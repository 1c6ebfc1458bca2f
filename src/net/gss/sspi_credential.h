#pragma once

#include <memory>
#include <vector>

#include "host/logon/security_packages.h"
#include "net/gss/sspi_name.h"
#include "security/winnt_credential.h"

namespace GSS {

enum CredentialUsage { InitiateAndAccept, InitiateOnly, AcceptOnly };

// Who we are to a peer, for one mechanism or several. Creating one may ask a server and fails with
// an SSPIException.
class SSPICredential {
public:
    // The logon of this process, or what it may use under that name.
    SSPICredential(const host::sspi::Functions& functions, const SSPIName& name,
                   const std::vector<OID>& mechanisms, CredentialUsage usage);

    // A user, who has a name, with his password. He learns the status when it fails.
    SSPICredential(const host::sspi::Functions& functions, WinntCredential& user,
                   const OID& mechanism, CredentialUsage usage);

    // That of somebody who has logged on to us and lends it. There is nothing to add to it.
    SSPICredential(const host::sspi::Functions& functions,
                   std::unique_ptr<host::sspi::Credential> delegated);
    ~SSPICredential();

    // One more mechanism for the logon of this process.
    void add(const SSPIName& name, const OID& mechanism, CredentialUsage usage);

    // Of the mechanism that came last.
    const SSPIName& getName() const { return m_name; }
    CredentialUsage getUsage() const { return m_usage; }

    const host::sspi::Functions& functions() const { return m_functions; }
    const host::sspi::Credential& handle() const { return *m_handle; }

private:
    const host::sspi::Functions& m_functions;
    std::unique_ptr<host::sspi::Credential> m_handle;
    const bool m_isDelegated = false;
    SSPIName m_name;
    CredentialUsage m_usage;
};

}  // namespace GSS
