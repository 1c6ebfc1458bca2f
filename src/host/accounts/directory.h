#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"
#include "host/wait.h"

// Accounts as a directory service offers them, local ones and those of the domain.
//
// A machine that has joined a domain asks that, which may take the whole time that a call is given.
// What the domain and this machine are called there stands in directory.json in the machine root,
// where it is told at once. learnDirectory() keeps that; it leaves one alone that somebody has
// written to pretend a domain:
//
//     {"domain": "CORP", "dnsName": "corp.example", "servers": ["dc1"],
//      "computer": "CN=PC7,DC=corp,DC=example",
//      "objects": [{"distinguishedName": "CN=Alice,DC=corp,DC=example", "guid": "{...}",
//                   "canonical": "corp.example/Alice", "account": "CORP\\alice",
//                   "principal": "alice@corp.example", "display": "Alice Ames",
//                   "sid": "S-1-5-21-1", "locked": true}]}
namespace host {

// Whom to act as there. Nothing: this process's user.
struct Logon {
    std::u16string_view user, password;
};

// An account as it was found, and how to change it.
struct DirectoryUser {
    uint32_t flags;  // AccountFlags
    std::function<ErrorCode(std::u16string_view password, const Wait& wait)> setPassword;
    std::function<ErrorCode(const Wait& wait)> unlock;
};

enum class NameForm {
    DistinguishedName,
    Canonical,
    Account,
    Guid,  // with braces
    Principal,
    Service,
    Display,
    Sid,
    Any
};

// Without a server it is this machine.
Result<DirectoryUser> openLocalUser(std::string_view server, const std::string& name,
                                    const Logon* logon);
// Without a server, or with the domain's own name in its place, any of the domain's answers.
Result<DirectoryUser> openDomainUser(std::string_view server, NameForm form, std::string_view name,
                                     const Logon* logon, const Wait& wait);

// Before a translation: whether that server answers. The domain's own name will do, too.
ErrorCode reachDirectory(std::string_view server, const Wait& wait);
// With a limit of 0 it knows only the names of this machine and its domain.
Result<std::string> translateName(std::string_view name, NameForm from, NameForm to,
                                  const Wait& wait = {std::chrono::milliseconds(0)});

// Each with one text or more, at once. Some may be missing (NotInDirectory).
enum class DirectoryFact {
    Domain,    // "CORP"
    DnsName,   // "corp.example"
    Forest,    // its DNS name
    Trees,     // their DNS names
    Servers,   // of the domain
    Site,      // where this machine is
    IsNative,  // "true" or "false": whether all servers are newer than those of NT
    Pdc,       // the distinguished names of those that have these roles
    SchemaMaster,
    Computer,  // the distinguished names of this machine and of its user
    User,
};
Result<std::vector<std::string>> directoryFact(DirectoryFact fact);
Result<std::string> siteOfServer(std::string_view server);

// Whether learnDirectory() has something to do: it asks the domain that this machine has joined, or
// forgets the one that it has left. A domain that doesn't know the machine may only not know it
// yet, so it takes a day of such answers.
bool isDirectoryToLearn();
ErrorCode learnDirectory(const Wait& wait);

}  // namespace host
