#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "host/error.h"
#include "host/wait.h"

// Accounts as a directory service offers them, local ones and those of the domain. Failures have
// the form of asResult().
//
// The domain is what directory.json in the machine root tells of it:
//
//     {"domain": "CORP", "dnsName": "corp.example", "servers": ["dc1"],
//      "computer": "CN=PC7,DC=corp,DC=example",
//      "objects": [{"distinguishedName": "CN=Alice,DC=corp,DC=example", "guid": "{...}",
//                   "canonical": "corp.example/Alice", "account": "CORP\\alice",
//                   "principal": "alice@corp.example", "sid": "S-1-5-21-1", "locked": true}]}
namespace host {

// Whom to act as there. Nothing: this process's user.
struct Logon {
    std::u16string_view user, password;
};

class DirectoryUser {
public:
    virtual ~DirectoryUser() = default;

    // The waits are for other programs that are changing accounts.
    virtual ErrorCode setPassword(std::u16string_view password, const Wait& wait) = 0;
    virtual Result<bool> isLocked() = 0;
    // "userAccountControl" holds AccountFlags, "distinguishedName" what it says. A changed property
    // takes effect with commit().
    virtual Result<std::string> property(std::string_view name) = 0;
    virtual ErrorCode setProperty(std::string_view name, std::string_view value) = 0;
    virtual ErrorCode commit(const Wait& wait) = 0;
};

// "WinNT://localhost/alice,user" is a local account. "LDAP://" stands before an optional server
// with "/" and before a distinguished name, "<GUID=...>" or "<SID=...>".
Result<std::unique_ptr<DirectoryUser>> openUser(std::string_view path, const Logon* logon);

enum class NameForm { DistinguishedName, Canonical, Account, Guid, Principal, Service, Any };

// Before a translation: whether a server, or any of a domain, answers.
ErrorCode reachDirectory(std::string_view target, bool isServer);
Result<std::string> translateName(std::string_view name, NameForm from, NameForm to);

Result<std::string> computerDistinguishedName();
Result<std::string> domainDnsName();

}  // namespace host
