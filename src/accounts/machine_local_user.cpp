#include "accounts/machine_local_user.h"

#include <utf8.h>

#include <iterator>
#include <stdexcept>

#include "accounts/call_duration.h"
#include "accounts/netscan_error.h"
#include "platform/error_category.h"

namespace netscan {
namespace {

constexpr uint32_t pageSize = 100;
constexpr host::ErrorCode failed = 0x80004005;  // for what has no number of its own

// Asks the machine. The log tells how long that took.
template <class Call>
auto ask(const std::string& machine, const std::string& question, const char* function, Call call) {
    auto answer = util::tavloCallDuration(machine, question, call);
    if (!answer)
        throw std::system_error(misc::win32::makeNtStatusErrorCode(answer.code()), function);
    return *std::move(answer);
}

// The system takes any bytes; what goes out has to be UTF-8.
std::string asUtf8(const std::string& text) {
    std::string valid;
    utf8::replace_invalid(text.begin(), text.end(), std::back_inserter(valid));
    return valid;
}

}  // namespace

MachineLocalUser::MachineLocalUser(std::string machineName, bool includeLocalGroups)
    : m_computer(std::make_shared<ComputerInfo>(std::move(machineName))),
      m_includeLocalGroups(includeLocalGroups) {}

bool MachineLocalUser::forEach(const OnInfo& onInfo, const OnError& onError,
                               const std::function<bool()>& isCanceled) const {
    if (!onInfo)
        throw std::invalid_argument("A callback must be specified when enumerating information.");
    const std::string& machine = m_computer->name;
    host::LocalAccounts accounts(m_computer->isRemote ? machine : ".");
    uint32_t next = 0;
    while (true) {
        const host::AccountPage page =
            ask(machine, "NetQueryDisplayInformation " + machine, "enumerateUsers",
                [&] { return accounts.page(next, pageSize); });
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
    const std::string& machine = m_computer->name;
    const std::string who = machine + " " + name;
    const host::Account account = ask(machine, "NetUserGetInfo " + who, "getUserInfo",
                                      [&] { return accounts.account(name); });
    MachineLocalUserInfo user;
    user.name = asUtf8(name);
    user.computer = m_computer;
    user.comment = asUtf8(account.comment);
    user.fullName = asUtf8(account.fullName);
    user.userId = account.userId;
    user.lastLogon = accounts.lastLogon(name);
    user.passwordAge = account.passwordAge;
    user.flags = account.flags;
    if (m_includeLocalGroups) {
        user.localGroups.emplace();
        for (const std::string& group :
             ask(machine, "NetUserGetLocalGroups " + who, "getUserLocalGroups",
                 [&] { return accounts.groupsOf(name); }))
            user.localGroups->push_back(asUtf8(group));
    }
    return user;
}

}  // namespace netscan
