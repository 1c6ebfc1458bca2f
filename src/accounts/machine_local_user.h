#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "accounts/info.h"
#include "host/accounts/accounts.h"

namespace netscan {

struct MachineLocalUserInfo : InfoBase {
    MachineLocalUserInfo() : InfoBase(Kind::LocalUser) {}

    std::string comment;
    std::string fullName;
    std::optional<std::string> userComment;  // his own, which no system here keeps
    std::string userId;                      // "S-1-..."
    uint32_t lastLogon = 0;                  // seconds since 1970; 0: never
    uint32_t passwordAge = 0;                // seconds
    uint32_t flags = 0;                      // host::AccountFlags
    std::optional<std::vector<std::string>> localGroups;
};

// The accounts with which people and services log on to one machine. Texts that aren't UTF-8 come
// with a replacement character for what can't be read.
//
//     MachineLocalUser(".").forEach([&](MachineLocalUserInfo&& user) { ...; return true; });
class MachineLocalUser {
public:
    explicit MachineLocalUser(std::string machineName, bool includeLocalGroups = false);

    using OnInfo = std::function<bool(MachineLocalUserInfo&&)>;
    // What went wrong with one account; without it the enumeration just goes on.
    using OnError = std::function<bool(std::system_error&&)>;

    // Calls back on this thread, account by account, until a callback returns false; then it is
    // false, too. When `isCanceled` turns true, the next account is the error OperationCanceled.
    // Throws std::system_error when the accounts can't be listed.
    bool forEach(const OnInfo& onInfo, const OnError& onError = {},
                 const std::function<bool()>& isCanceled = {}) const;

private:
    MachineLocalUserInfo describe(host::LocalAccounts& accounts, const std::string& name) const;

    const std::shared_ptr<const ComputerInfo> m_computer;
    const bool m_includeLocalGroups;
};

}  // namespace netscan
