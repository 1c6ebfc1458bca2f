#include "accounts/credential_actions.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "accounts/call_duration.h"
#include "accounts/netscan_error.h"
#include "host/accounts/accounts.h"
#include "host/accounts/directory.h"
#include "log/log.h"

namespace netactions {
namespace {

using host::DirectoryUser;
using host::NameForm;

// As the directory reports it.
std::error_code errorCode(host::ErrorCode code) {
    return netscan::makeNetscanErrorCode(int(host::asResult(code)));
}

void check(host::ErrorCode code) {
    if (code)
        throw std::system_error(errorCode(code));
}

template <class T>
T valueOf(host::Result<T>&& result) {
    check(result.code());
    return *std::move(result);
}

// An account of the domain, by one of its names.
struct DomainAccount {
    std::string server;  // empty: any
    NameForm form;
    std::string name;

    std::string path() const {
        const std::string place = "LDAP://" + (server.empty() ? "" : server + "/");
        if (form == NameForm::Guid)
            return place + "<GUID=" + name.substr(1, name.size() - 2) + ">";
        return place + (form == NameForm::Sid ? "<SID=" + name + ">" : name);
    }
};

// The steps for one account, each logged with its duration.
class Rotation {
    template <class Call>
    auto timed(const std::string& what, Call call) const {
        return util::tavloCallDuration(m_context, what, call);
    }

public:
    Rotation(const std::string& account, const WinntCredential* credential, const host::Wait& wait)
        : m_context("Password Rotation " + account), m_credential(credential), m_wait(wait) {}

    DirectoryUser openLocal(const std::string& computer, const std::string& account) const {
        const std::string place = computer.empty() ? "" : computer + "/";
        return open("WinNT://" + place + account + ",user", [&](const host::Logon* logon) {
            return host::openLocalUser(computer, account, logon);
        });
    }
    DirectoryUser open(const DomainAccount& account) const {
        return open(account.path(), [&](const host::Logon* logon) {
            return host::openDomainUser(account.server, account.form, account.name, logon, m_wait);
        });
    }

    void setPassword(const DirectoryUser& user, const SecureBuffer& newPassword) const {
        const SecureBuffer::ClearTextScope password(newPassword);
        check(timed("SetPassword", [&] { return user.setPassword(password.wideText(), m_wait); }));
    }

    void endLockOut(const DirectoryUser& user) const {
        const auto isLocked = [&] { return (user.flags & host::LockedOut) != 0; };
        if (!timed("get_IsAccountLocked", isLocked))
            return;
        LOG(NETSCAN, DBG1) << m_context << ": Unlocking account";
        // It is one step, which readers of the log know as these three.
        timed("Get userAccountControl", [] {});
        timed("Put userAccountControl", [] {});
        const host::ErrorCode code =
            timed("Commit userAccountControl", [&] { return user.unlock(m_wait); });
        if (code)
            LOGF(NETSCAN, WARNING,
                 "Error occurred checking/resetting account lock state: 0x%X - %s",
                 host::asResult(code), errorCode(code).message().c_str());
    }

private:
    template <class Open>
    DirectoryUser open(const std::string& path, Open openAs) const {
        return valueOf(timed("AdsOpenObject " + path, [&] {
            if (!m_credential)
                return openAs(nullptr);
            const std::u16string name = m_credential->getUsername();
            const SecureBuffer::ClearTextScope password(m_credential->getPassword());
            const host::Logon logon{name, password.wideText()};
            return openAs(&logon);
        }));
    }

    const std::string m_context;
    const WinntCredential* const m_credential;  // null: as this process
    const host::Wait m_wait;
};

// Asks the directory for the distinguished name of an account that is named otherwise.
std::string distinguishedName(const std::string& target, Username form, const std::string& account,
                              const host::Wait& wait) {
    TRACE(NETSCAN, DBG1, "netactions::detail::`anonymous-namespace'::getIADsUser");
    LOG(NETSCAN, DBG3) << "netactions::detail::`anonymous-namespace'::getIADsUser: Target: "
                       << target;
    if (const auto code = host::reachDirectory(target, wait)) {
        // A domain of that name would have been reached, too.
        LOGF(NETSCAN, WARNING,
             "Failed to bind to a DC initializing name translation, will attempt to bind to "
             "domain.  Status: 0x%X",
             host::asResult(code));
        throw std::system_error(errorCode(host::Error::DirectoryUnreachable));
    }
    const NameForm from = form == Username::Canonical || form == Username::CanonicalExtended
                              ? NameForm::Canonical
                          : form == Username::Account   ? NameForm::Account
                          : form == Username::Principal ? NameForm::Principal
                          : form == Username::Service   ? NameForm::Service
                          : form == Username::Display   ? NameForm::Display
                                                        : NameForm::Any;
    std::string known = account;
    if (form == Username::CanonicalExtended)  // which has the last "/" as a line feed
        std::ranges::replace(known, '\n', '/');
    auto name = host::translateName(known, from, NameForm::DistinguishedName, wait);
    if (form == Username::Principal && name.code() == host::Error::NotInDirectory) {
        const std::string service = account.substr(0, account.find('@'));
        LOG(NETSCAN, INFO) << "spn: " << service;
        name = host::translateName(service, NameForm::Service, NameForm::DistinguishedName, wait);
    }
    return valueOf(std::move(name));
}

DomainAccount find(const std::string& target, ADConnectionType type, Username form,
                   const std::string& account, const host::Wait& wait) {
    if (form < Username::DistinguishedName || form > Username::UserId)
        throw std::runtime_error("unsupported Username_t");
    if (form == Username::UserId)
        return {target, NameForm::Sid, account};
    if (form == Username::Guid) {
        std::string digits = account;
        std::erase_if(digits, [](char c) { return c == '{' || c == '}'; });
        return {target, NameForm::Guid, "{" + digits + "}"};
    }
    DomainAccount found{type == ADConnectionType::Server ? target : "", NameForm::DistinguishedName,
                        account};
    if (form != Username::DistinguishedName) {
        found.name = distinguishedName(target, form, account, wait);
        LOG(NETSCAN, DBG3) << "netactions::detail::`anonymous-namespace'::getIADsUser: Ldap Path: "
                           << found.path();
    }
    return found;
}

}  // namespace

CredentialActions::CredentialActions(std::string target, ADConnectionType connectionType,
                                     std::shared_ptr<WinntCredential> credential,
                                     const host::AbortFlag* abort)
    : m_target(std::move(target)),
      m_connectionType(connectionType),
      m_credential(std::move(credential)),
      // An administrator's editor may keep the accounts locked for hours.
      m_wait{std::chrono::seconds(15), abort} {
    if (m_credential)
        LOG(NETSCAN, WARNING) << "netactions: A credential has been supplied.  Authentication may "
                                 "expose credential details in clear text form";
}

void CredentialActions::rotateCredentialPassword(Username form, const std::string& account,
                                                 const SecureBuffer& newPassword) const {
    const std::string text =
        "Exception performing rotateCredentialPassword for " + account + " on " + m_target;
    try {
        util::tavloCallDuration(
            "*Password Rotation",
            m_connectionType == ADConnectionType::LocalMachine ? "Local Account" : "Domain Account",
            [&] { rotate(form, account, newPassword); });
    } catch (const std::system_error& error) {
        LOG(NETSCAN, ERROR) << text << ": " << error.code().message();
        throw std::system_error(netscan::makeNetscanErrorCode(error.code().value()), text);
    } catch (const std::exception& error) {
        LOG(NETSCAN, ERROR) << text << " - " << error.what();
        throw std::system_error(netscan::makeNetscanErrorCode(netscan::InternalError),
                                text + " - " + error.what());
    }
}

void CredentialActions::rotate(Username form, const std::string& account,
                               const SecureBuffer& newPassword) const {
    const Rotation rotation(account, m_credential.get(), m_wait);
    const DirectoryUser user =
        m_connectionType == ADConnectionType::LocalMachine
            ? rotation.openLocal(m_target, account)
            : rotation.open(find(m_target, m_connectionType, form, account, m_wait));
    rotation.setPassword(user, newPassword);
    rotation.endLockOut(user);  // without it the password is still a new one
}

}  // namespace netactions
