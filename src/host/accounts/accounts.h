#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"
#include "host/wait.h"

// The local accounts of this machine. A server that is another one gives OtherComputer.
namespace host {

// Whether it is named ".", "localhost" or as the machine itself.
bool isThisMachine(std::string_view server);

enum AccountFlags : uint32_t {
    Disabled = 0x2,         // or expired
    LockedOut = 0x10,       // or on the way there: each program has its own limit of failed log-ons
    NormalAccount = 0x200,  // somebody logs on with it; the others are the system's
};

struct AccountEntry {
    std::string name;
    uint32_t flags;
    uint32_t next;  // where a page begins that goes on behind this entry
};

struct AccountPage {
    std::vector<AccountEntry> entries;
    bool more;
};

struct Account {
    std::string comment, fullName, userId;
    uint32_t passwordAge;  // seconds
    uint32_t flags;
};

// The accounts as they stand when they are first asked for. To look at many, keep the object: there
// may be ten thousand, and it reads the system's files only once.
class LocalAccounts {
public:
    explicit LocalAccounts(std::string_view server);
    ~LocalAccounts();

    Result<AccountPage> page(uint32_t from, uint32_t count);
    Result<Account> account(std::string_view name);  // UserUnknown
    // Seconds since 1970; 0: never, or longer ago than the system knows. The first call reads the
    // log-ons of all accounts.
    uint32_t lastLogon(std::string_view name);
    Result<std::vector<std::string>> groupsOf(std::string_view name);

    // Whether somebody with this password may change the accounts of others: root, and who is in
    // the group "sudo".
    bool isAdministrator(std::string_view name, std::u16string_view password);

private:
    struct Files;

    ErrorCode refusal(std::string_view step) const;

    const bool m_isThisMachine;
    const std::unique_ptr<Files> m_files;
};

// Changes a local account as its administrator does, once no other program is changing accounts.
// The password is UTF-16, up to its first NUL; BadParameter: nobody could type it.
ErrorCode setAccountPassword(std::string_view name, std::u16string_view password,
                             const Wait& wait = {});
ErrorCode unlockAccount(std::string_view name);

}  // namespace host
