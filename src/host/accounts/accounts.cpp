#include "host/accounts/accounts.h"

#include <fcntl.h>
#include <lastlog.h>
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "host/accounts/password.h"
#include "host/clock.h"
#include "host/descriptor.h"
#include "host/files.h"
#include "host/machine.h"
#include "host/root.h"
#include "host/user.h"
#include "text/json.h"
#include "text/strings.h"

namespace host {
namespace {

// A line of `passwd`, `shadow` or `group`, which a missing colon makes useless.
using Fields = std::vector<std::string>;

namespace user {
enum { Name, Password, Id, Group, Details, Home, Shell, Count };
}
namespace shadow {
enum { Name, Password, ChangedOn, Count = 9 };
}
namespace group {
enum { Name, Password, Id, Members, Count };
}

Result<std::vector<Fields>> readList(std::string_view path, size_t fieldCount) {
    const auto text = readFile(systemPath(path));
    if (!text)
        return Failure{text.code()};
    std::vector<Fields> list;
    for (const std::string& line : splitAny(*text, "\n")) {
        Fields fields = splitAny(line, ":");
        if (fields.size() == fieldCount)
            list.push_back(std::move(fields));
    }
    return list;
}

// The line that begins with the name; UserUnknown when there is none.
Result<Fields> readEntry(std::string_view path, std::string_view name, size_t fieldCount) {
    const auto text = readFile(systemPath(path));
    if (!text)
        return Failure{text.code()};
    const std::string start = "\n" + std::string(name) + ":";
    const std::string lines = "\n" + *text;
    const size_t line = lines.find(start);
    if (line == lines.npos)
        return Failure{Error::UserUnknown};
    Fields fields = splitAny(lines.substr(line + 1, lines.find('\n', line + 1) - line - 1), ":");
    return fields.size() == fieldCount ? Result<Fields>(std::move(fields))
                                       : Failure{Error::BadData};
}

bool isThisMachine(std::string_view server) {
    return server == "." || equalsIgnoreCase(server, "localhost") ||
           equalsIgnoreCase(server, computerName()) || equalsIgnoreCase(server, dnsName());
}

// Why a question isn't answered; None when it is.
ErrorCode refusal(std::string_view step, std::string_view server) {
    if (const auto forced = forcedFailure(step))
        return *forced;
    return isThisMachine(server) ? Error::None : Error::OtherComputer;
}

// People's accounts are normal, and so is root's.
uint32_t kindOf(const Fields& entry) {
    constexpr uid_t firstPerson = 1000, nobody = 65534;
    const auto uid = wholeNumber<uid_t>(entry[user::Id]).value_or(nobody);
    return uid == 0 || (uid >= firstPerson && uid != nobody) ? uint32_t(NormalAccount) : 0;
}

bool isDisabled(std::string_view password) {
    return password.starts_with('!') || password.starts_with('*');
}

int64_t secondsSince1970() {
    return std::chrono::duration_cast<std::chrono::seconds>(wallTime()).count();
}
constexpr int64_t day = 86400;

// The system keeps a record for each uid, in a file that may seem to be huge.
uint32_t lastLogonOf(uid_t uid) {
    const Descriptor file(
        open(systemPath("/var/log/lastlog").c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    lastlog record;
    const bool isThere = file && pread(file.get(), &record, sizeof record,
                                       off_t(uid) * off_t(sizeof record)) == ssize_t(sizeof record);
    return isThere ? uint32_t(record.ll_time) : 0;
}

// What the system doesn't keep, or what is to be pretended:
// {"alice": {"lastLogon": 1700000000, "locked": true}}.
std::string logonsPath() {
    return machineRoot() + "accounts.json";
}

Result<nlohmann::json> logons() {
    const auto text = readFile(logonsPath());
    if (text.code() == Error::NotFound)
        return nlohmann::json::object();
    if (!text)
        return Failure{text.code()};
    auto parsed = parseJson(*text);
    if (!parsed.is_object() || !std::ranges::all_of(parsed, &nlohmann::json::is_object))
        throwDamaged(logonsPath(), "not a JSON object of objects");
    return parsed;
}

// Replaces an account's password and its date; all other bytes of the file stay.
ErrorCode changeShadow(std::string_view name, const std::string& hash, const Wait& wait) {
    // The system's own programs take the same lock.
    const auto lock = FileLock::take(systemPath("/etc/.pwd.lock"), wait);
    if (!lock)
        return lock.code();
    const std::string path = systemPath("/etc/shadow");
    const auto text = readFile(path);
    if (!text)
        return text.code();

    auto lines = splitAny(*text, "\n");
    for (std::string& line : lines) {
        Fields fields = splitAny(line, ":");
        if (fields.size() != shadow::Count || fields[shadow::Name] != name)
            continue;
        std::string& password = fields[shadow::Password];
        password = (isDisabled(password) ? "!" : "") + hash;
        fields[shadow::ChangedOn] = std::to_string(secondsSince1970() / day);
        line = joinStrings(fields, ":");
        return replaceFile(path, joinStrings(lines, "\n"));
    }
    return Error::UserUnknown;
}

}  // namespace

Result<AccountPage> accounts(std::string_view server, uint32_t from, uint32_t count) {
    if (const ErrorCode error = refusal("accounts.page", server)) {
        if (error == Error::MoreData)
            return AccountPage{{}, true};
        return Failure{error};
    }
    const auto users = readList("/etc/passwd", user::Count);
    if (!users)
        return Failure{users.code()};

    const size_t begin = std::min<size_t>(from, users->size());
    const size_t end = std::min<size_t>(begin + count, users->size());
    AccountPage page{{}, end < users->size()};
    for (size_t i = begin; i < end; ++i)
        page.entries.push_back({(*users)[i][user::Name], kindOf((*users)[i]), uint32_t(i + 1)});
    return page;
}

Result<Account> account(std::string_view server, std::string_view name) {
    if (const ErrorCode error = refusal("accounts.account", server))
        return Failure{error};
    const auto entry = readEntry("/etc/passwd", name, user::Count);
    const auto password = readEntry("/etc/shadow", name, shadow::Count);
    if (!entry || (!password && password.code() != Error::UserUnknown))
        return Failure{entry ? password.code() : entry.code()};

    Account account{};
    // The full name, an office, two telephones, then anything else.
    const Fields details = splitAny((*entry)[user::Details], ",");
    account.fullName = details[0];
    account.comment = details.size() > 4 ? details[4] : "";
    const uid_t uid = wholeNumber<uid_t>((*entry)[user::Id]).value_or(0);
    account.userId = userId(uid);
    account.lastLogon = lastLogonOf(uid);
    account.flags = kindOf(*entry);
    if (password) {
        if (isDisabled((*password)[shadow::Password]))
            account.flags |= Disabled;
        if (const auto changed = wholeNumber<int64_t>((*password)[shadow::ChangedOn]))
            account.passwordAge =
                uint32_t(std::max<int64_t>(0, secondsSince1970() - *changed * day));
    }
    const auto known = logons();
    if (!known)
        return Failure{known.code()};
    if (const auto logon = known->find(name); logon != known->end()) {
        account.lastLogon = logon->value("lastLogon", account.lastLogon);
        if (logon->value("locked", false))
            account.flags |= LockedOut;
    }
    return account;
}

Result<std::vector<std::string>> groupsOf(std::string_view server, std::string_view name) {
    if (const ErrorCode error = refusal("accounts.groups", server))
        return Failure{error};
    const auto entry = readEntry("/etc/passwd", name, user::Count);
    const auto groups = readList("/etc/group", group::Count);
    if (!entry || !groups)
        return Failure{entry ? groups.code() : entry.code()};

    std::vector<std::string> names;
    for (const Fields& fields : *groups) {
        const Fields members = splitAny(fields[group::Members], ",");
        if (fields[group::Id] == (*entry)[user::Group] || std::ranges::count(members, name) > 0)
            names.push_back(fields[group::Name]);
    }
    return names;
}

ErrorCode setAccountPassword(std::string_view name, std::u16string_view password,
                             const Wait& wait) {
    const auto hash = passwordHash(password);
    return hash ? changeShadow(name, *hash, wait) : hash.code();
}

ErrorCode setAccountLocked(std::string_view name, bool locked, const Wait& wait) {
    const auto lock = FileLock::take(logonsPath() + ".lock", wait);
    if (!lock)
        return lock.code();
    auto known = logons();
    if (!known)
        return known.code();
    (*known)[std::string(name)]["locked"] = locked;
    return replaceFile(logonsPath(), known->dump(), AccessRule::ownerOnly());
}

}  // namespace host
