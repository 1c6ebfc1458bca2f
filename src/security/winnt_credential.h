#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "host/logon/credentials.h"
#include "security/username_password_credential.h"

// A user of a domain with his password, for Windows authentication. The name may bring its domain
// along ("CORP\alice"), which then counts instead of the other one.
class WinntCredential : public UsernamePasswordCredential {
public:
    WinntCredential() = default;
    WinntCredential(std::u16string username, SecureBuffer password, std::u16string domain)
        : UsernamePasswordCredential(std::move(username), std::move(password)),
          m_domain(std::move(domain)) {}

    int32_t getType() const override { return 2; }
    std::string PrintableName() const override;  // "CORP\alice"
    bool isValid() const override { return !splitUsername().second.empty(); }

    std::u16string getUsername() const override;  // without the domain
    std::u16string getDomain() const;

    // What to log on with; nothing without a user name. It points into the credential, and to the
    // password for as long as the scope lives, which is one of getPassword():
    //
    //     const SecureBuffer::ClearTextScope password(credential.getPassword());
    //     const auto identity = credential.getAuthIdentity(password);
    std::optional<host::sspi::Identity> getAuthIdentity(
        const SecureBuffer::ClearTextScope& password) const;

    // Why the last attempt to log on with it failed.
    void setLastStatus(int32_t status) { m_lastStatus = status; }
    int32_t getLastStatus() const { return m_lastStatus; }

    bool deserialize(std::span<char>& bytes) override;
    bool serialize(security::WipedVector<char>& bytes) const override;

private:
    std::pair<std::u16string_view, std::u16string_view> splitUsername() const;

    std::u16string m_domain;
    std::atomic<int32_t> m_lastStatus = 0;
};

// The user name may also stand for a certificate or another name (host/logon/credentials.h). Such
// a credential isn't valid for a logon by name and prints what it stands for.
class WinXPCredential : public WinntCredential {
public:
    int32_t getType() const override { return 3; }
    std::string PrintableName() const override;
    bool isValid() const override;

    // Whether it stands for a certificate, and that one (DER); empty when the user doesn't have it.
    bool isCertificate() const;
    std::string getCertificate() const;
};

class WinVistaCredential : public WinXPCredential {
public:
    int32_t getType() const override { return 4; }
};

class Win7Credential : public WinVistaCredential {
public:
    int32_t getType() const override { return 5; }
};

// The same object, or one that shares the password of another kind. Nothing, and a log line, for a
// kind without user; a malformed cloud secret throws.
std::shared_ptr<WinntCredential> toWinntCredential(const std::shared_ptr<ICredential>& credential);
