#pragma once

#include <memory>
#include <string>

#include "host/wait.h"
#include "security/secure_buffer.h"
#include "security/winnt_credential.h"

namespace netactions {

// Where an account lives.
enum class ADConnectionType {
    Serverless = 0,    // in a domain, whichever server answers
    Server = 1,        // in a domain, on the target server
    LocalMachine = 2,  // on the target machine
};

// In which form a domain account is named. A local one has just its name.
enum class Username {
    DistinguishedName = 1,
    Canonical = 2,
    Account = 3,  // "CORP\alice"
    Display = 4,
    DomainSimple = 5,
    EnterpriseSimple = 6,
    Guid = 7,
    Unknown = 8,
    Principal = 9,  // "alice@corp.example"
    CanonicalExtended = 10,
    Service = 11,
    UserId = 12,
};

// Changes accounts with the rights of a credential or, without one, of this process.
class CredentialActions {
public:
    // The flag ends whatever waits for others. It has to outlive the object.
    CredentialActions(std::string target, ADConnectionType connectionType,
                      std::shared_ptr<WinntCredential> credential = {},
                      const host::AbortFlag* abort = nullptr);

    // Sets the password and ends a lock-out. Throws std::system_error of netscanCategory() when the
    // password hasn't been changed; trouble with the lock-out is only logged.
    void rotateCredentialPassword(Username form, const std::string& account,
                                  const SecureBuffer& newPassword) const;

private:
    void rotate(Username form, const std::string& account, const SecureBuffer& newPassword) const;

    const std::string m_target;
    const ADConnectionType m_connectionType;
    const std::shared_ptr<WinntCredential> m_credential;
    const host::Wait m_wait;  // for each step
};

}  // namespace netactions
