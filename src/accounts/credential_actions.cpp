#include "accounts/credential_actions.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "accounts/call_duration.h"
#include "accounts/netscan_error.h"
#include "host/accounts/accounts.h"
#include "host/accounts/directory.h"
#include "log/log.h"
#include "platform/error_category.h"
#include "text/strings.h"

namespace netactions {
namespace {

using host::DirectoryUser;
using host::NameForm;
using User = std::unique_ptr<DirectoryUser>;

constexpr host::ErrorCode unknownName = host::asResult(host::Error::NotInDirectory);

std::string hex(host::ErrorCode code) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%X", code);
    return text;
}

void check(host::ErrorCode code, const std::string& text) {
    if (code)
        throw std::system_error(misc::win32::makeHResultErrorCode(code), text);
}

template <class T>
T valueOf(host::Result<T>&& result, const std::string& text) {
    check(result.code(), text);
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
    Rotation(const std::string& account, const host::Wait& wait)
        : m_context("Password Rotation " + account), m_wait(wait) {}

    User openLocal(const std::string& computer, const std::string& account,
                   const WinntCredential* credential) const {
        const std::string place = computer.empty() ? "" : computer + "/";
        return open("WinNT://" + place + account + ",user", credential,
                    [&](const host::Logon* logon) {
                        return host::openLocalUser(computer, account, logon);
                    });
    }
    User open(const DomainAccount& account, const WinntCredential* credential) const {
        return open(account.path(), credential, [&](const host::Logon* logon) {
            return host::openDomainUser(account.server, account.form, account.name, logon, m_wait);
        });
    }

    void setPassword(DirectoryUser& user, const SecureBuffer& newPassword) const {
        const SecureBuffer::ClearTextScope password(newPassword);
        check(timed("SetPassword", [&] { return user.setPassword(password.wideText(), m_wait); }),
              "IADsUser::SetPassword failed");
    }

    void endLockOut(DirectoryUser& user) const {
        if (!valueOf(timed("get_IsAccountLocked", [&] { return user.isLocked(); }),
                     "Failed getting account lock state"))
            return;
        LOG(NETSCAN, DBG1) << m_context << ": Unlocking account";
        const std::string property = "userAccountControl";
        const std::string flags =
            valueOf(timed("Get " + property, [&] { return user.property(property); }),
                    "Failed getting property " + property);
        const std::string unlocked =
            std::to_string(stringToNumber<uint32_t>(flags) & ~uint32_t(host::LockedOut));
        check(timed("Put " + property, [&] { return user.setProperty(property, unlocked); }),
              "(SetValue) Failed setting property " + property);
        check(timed("Commit " + property, [&] { return user.commit(m_wait); }),
              "(SetValue) Failed committing property " + property);
    }

private:
    template <class Open>
    User open(const std::string& path, const WinntCredential* credential, Open openAs) const {
        std::u16string name;
        std::optional<SecureBuffer::ClearTextScope> password;
        std::optional<host::Logon> logon;
        if (credential) {
            name = credential->getUsername();
            password.emplace(credential->getPassword());
            logon = {name, password->wideText()};
        }
        return valueOf(
            timed("AdsOpenObject " + path, [&] { return openAs(logon ? &*logon : nullptr); }),
            "Failed to open ldap path: " + path);
    }

    const std::string m_context;
    const host::Wait m_wait;
};

// Asks the directory for the distinguished name of an account that is named otherwise.
std::string distinguishedName(const std::string& target, Username form, const std::string& account,
                              const host::Wait& wait) {
    TRACE(NETSCAN, DBG1, "netactions::detail::`anonymous-namespace'::getIADsUser");
    const std::string context = "Password Rotation " + account;
    LOG(NETSCAN, DBG3) << "netactions::detail::`anonymous-namespace'::getIADsUser: Target: "
                       << target;
    if (const auto code = host::reachDirectory(target, true, wait)) {
        LOG(NETSCAN, WARNING) << "Failed to bind to a DC initializing name translation, will "
                                 "attempt to bind to domain.  Status: "
                              << hex(code);
        check(host::reachDirectory(target, false, wait), context);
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
    if (form == Username::Principal && name.code() == unknownName) {
        const std::string service = account.substr(0, account.find('@'));
        LOG(NETSCAN, INFO) << "spn: " << service;
        name = host::translateName(service, NameForm::Service, NameForm::DistinguishedName, wait);
    }
    return valueOf(std::move(name), context);
}

DomainAccount find(const std::string& target, ADConnectionType type, Username form,
                   const std::string& account, const host::Wait& wait) {
    const std::string server = type == ADConnectionType::Server ? target : "";
    switch (form) {
        case Username::DistinguishedName:
            return {server, NameForm::DistinguishedName, account};
        case Username::Guid: {
            std::string digits = account;
            std::erase_if(digits, [](char c) { return c == '{' || c == '}'; });
            return {target, NameForm::Guid, "{" + digits + "}"};
        }
        case Username::UserId:
            return {target, NameForm::Sid, account};
        case Username::Canonical:
        case Username::Account:
        case Username::Display:
        case Username::DomainSimple:
        case Username::EnterpriseSimple:
        case Username::Unknown:
        case Username::Principal:
        case Username::CanonicalExtended:
        case Username::Service: {
            const DomainAccount found{server, NameForm::DistinguishedName,
                                      distinguishedName(target, form, account, wait)};
            LOG(NETSCAN, DBG3)
                << "netactions::detail::`anonymous-namespace'::getIADsUser: Ldap Path: "
                << found.path();
            return found;
        }
    }
    throw std::runtime_error("unsupported Username_t");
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
    const Rotation rotation(account, m_wait);
    const bool isLocal = m_connectionType == ADConnectionType::LocalMachine;
    const User user = isLocal
                          ? rotation.openLocal(m_target, account, m_credential.get())
                          : rotation.open(find(m_target, m_connectionType, form, account, m_wait),
                                          m_credential.get());
    // What has no name of its own in the directory is nobody's account.
    if (!isLocal)
        valueOf(user->property("distinguishedName"),
                "Failed to get user distinguish name for user " + account);
    rotation.setPassword(*user, newPassword);
    try {
        rotation.endLockOut(*user);
    } catch (const std::system_error& error) {
        LOG(NETSCAN, WARNING) << "Error occurred checking/resetting account lock state: "
                              << hex(error.code().value()) << " - " << error.code().message();
    }
}

}  // namespace netactions
