#include "accounts/machine_local_user.h"

#include <stdexcept>

#include "accounts/call_duration.h"
#include "accounts/netscan_error.h"
#include "platform/error_category.h"

namespace netscan {
namespace {

constexpr uint32_t pageSize = 100;
constexpr host::ErrorCode failed = 0x80004005;  // for what has no number of its own

template <class T>
T valueOf(host::Result<T>&& result, const char* function) {
    if (!result)
        throw std::system_error(misc::win32::makeNtStatusErrorCode(result.code()), function);
    return *std::move(result);
}

}  // namespace

bool MachineLocalUser::forEach(const OnInfo& onInfo, const OnError& onError,
                               const std::function<bool()>& isCanceled) const {
    if (!onInfo)
        throw std::invalid_argument("A callback must be specified when enumerating information.");
    host::LocalAccounts accounts(m_machine);
    uint32_t next = 0;
    while (true) {
        const host::AccountPage page =
            valueOf(util::tavloCallDuration(m_machine, "NetQueryDisplayInformation " + m_machine,
                                            [&] { return accounts.page(next, pageSize); }),
                    "enumerateUsers");
        for (const host::AccountEntry& entry : page.entries) {
            next = entry.next;
            if (!(entry.flags & host::NormalAccount)) {
                LOG(NETSCAN, DBG3) << "netscan::detail::MachineLocalUserImpl::forEach: Skipping "
                                      "non normal account: "
                                   << entry.name;
                continue;
            }
            std::optional<MachineLocalUserInfo> user;
            try {
                if (isCanceled && isCanceled())
                    throw std::system_error(makeNetscanErrorCode(OperationCanceled),
                                            "operation canceled");
                user = describe(accounts, entry.name);
            } catch (std::system_error& error) {
                if (onError && !onError(std::move(error)))
                    return false;
            } catch (const std::exception& error) {
                if (onError && !onError({misc::win32::makeHResultErrorCode(failed), error.what()}))
                    return false;
            }
            if (user && !onInfo(*std::move(user)))
                return false;
        }
        // A page without anything would come again and again.
        if (!page.more || page.entries.empty())
            return true;
    }
}

MachineLocalUserInfo MachineLocalUser::describe(host::LocalAccounts& accounts,
                                                const std::string& name) const {
    const std::string who = m_machine + " " + name;
    host::Account account = valueOf(util::tavloCallDuration(m_machine, "NetUserGetInfo " + who,
                                                            [&] { return accounts.account(name); }),
                                    "getUserInfo");
    MachineLocalUserInfo user{name,
                              std::move(account.comment),
                              std::move(account.fullName),
                              std::move(account.userId),
                              account.lastLogon,
                              account.passwordAge,
                              account.flags,
                              {}};
    if (m_includeLocalGroups)
        user.localGroups =
            valueOf(util::tavloCallDuration(m_machine, "NetUserGetLocalGroups " + who,
                                            [&] { return accounts.groupsOf(name); }),
                    "getUserLocalGroups");
    return user;
}

}  // namespace netscan
