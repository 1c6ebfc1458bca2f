#include "host/accounts/accounts.h"

#include <fcntl.h>
#include <lastlog.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "host/accounts/password.h"
#include "host/clock.h"
#include "host/descriptor.h"
#include "host/files.h"
#include "host/logons.h"
#include "host/machine.h"
#include "host/root.h"
#include "host/user.h"
#include "text/strings.h"

namespace host {
namespace {

// A line of `passwd`, `shadow` or `group`, which a missing colon makes useless.
using Fields = std::vector<std::string>;

namespace user {
enum { Name, Password, Id, Group, Details, Home, Shell, Count };
}
namespace shadow {
enum { Name, Password, ChangedOn, ExpiresOn = 7, Count = 9 };  // on days since 1970
}
namespace group {
enum { Name, Password, Id, Members, Count };
}

// The lines of such a file, read when it is first needed.
class List {
public:
    List(std::string_view path, size_t fieldCount) : m_path(path), m_fieldCount(fieldCount) {}

    ErrorCode load() {
        if (m_isLoaded)
            return Error::None;
        const auto text = readFile(systemPath(m_path));
        if (!text)
            return text.code();
        for (const std::string& line : splitAny(*text, "\n")) {
            Fields fields = splitAny(line, ":");
            if (fields.size() != m_fieldCount)
                continue;
            m_byName.try_emplace(fields[0], m_lines.size());
            m_lines.push_back(std::move(fields));
        }
        m_isLoaded = true;
        return Error::None;
    }
    const std::vector<Fields>& lines() const { return m_lines; }

    // UserUnknown: there is no such line.
    Result<Fields> find(std::string_view name) {
        if (const ErrorCode error = load())
            return Failure{error};
        const auto line = m_byName.find(std::string(name));
        if (line == m_byName.end())
            return Failure{Error::UserUnknown};
        return m_lines[line->second];
    }

private:
    const std::string_view m_path;
    const size_t m_fieldCount;
    bool m_isLoaded = false;
    std::vector<Fields> m_lines;
    std::unordered_map<std::string, size_t> m_byName;
};

uid_t uidOf(const Fields& entry) {
    constexpr uid_t nobody = 65534;
    return wholeNumber<uid_t>(entry[user::Id]).value_or(nobody);
}

// Normal are people's accounts, root's, and those of services that somebody has given a password.
// The numbers are Debian's policy.
uint32_t kindOf(const Fields& entry, const Result<Fields>& password) {
    const uid_t uid = uidOf(entry);
    const bool isSystem = (uid > 0 && uid < 1000) || (uid >= 60000 && uid < 65536);
    // Before a hash, marks lock the account; what has none may say "!*", "x" or "NP" instead.
    constexpr size_t shortestHash = 13;
    const std::string_view text = password ? std::string_view((*password)[shadow::Password]) : "";
    const size_t marks = std::min(text.find_first_not_of("!*"), text.size());
    const bool hasHash = text.size() >= marks + shortestHash;
    return isSystem && !hasHash ? 0 : uint32_t(NormalAccount);
}

bool isDisabled(std::string_view password) {
    return password.starts_with('!') || password.starts_with('*');
}

// Whether somebody has put a "!" before what was there. An account that never had a password has no
// more than such a mark.
bool isLocked(std::string_view password) {
    return isDisabled(password) && password != "!" && password != "!!" && password != "*";
}

int64_t secondsSince1970() {
    return std::chrono::duration_cast<std::chrono::seconds>(wallTime()).count();
}
constexpr int64_t day = 86400;

// As log-ons take it: that day is the first without the account.
bool hasExpired(const Fields& entry) {
    const auto expiry = wholeNumber<uint32_t>(entry[shadow::ExpiresOn]);
    return expiry && *expiry <= secondsSince1970() / day;
}

// The system keeps a record for each uid, in a file that may seem to be huge.
uint32_t lastLogonOf(uid_t uid) {
    const Descriptor file(
        open(systemPath("/var/log/lastlog").c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    lastlog record;
    const bool isThere = file && pread(file.get(), &record, sizeof record,
                                       off_t(uid) * off_t(sizeof record)) == ssize_t(sizeof record);
    return isThere ? uint32_t(record.ll_time) : 0;
}

// Where pam_faillock has a file for each user who has failed to log on. An empty one is a clean
// slate.
std::string failuresFolder() {
    std::string folder = "/var/run/faillock";
    for (const std::string& line : linesOf(systemPath("/etc/security/faillock.conf"))) {
        const std::string_view setting = std::string_view(line).substr(0, line.find('#'));
        const size_t path = setting.find('/');
        std::string name(setting.substr(0, path));
        std::ranges::replace(name, '=', ' ');  // which may be missing
        if (path != setting.npos && trim(name) == "dir")
            folder = trim(setting.substr(path));
    }
    return systemPath(folder) + "/";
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
        password = (isLocked(password) ? "!" : "") + hash;
        fields[shadow::ChangedOn] = std::to_string(secondsSince1970() / day);
        line = joinStrings(fields, ":");
        const ErrorCode error = replaceFile(path, joinStrings(lines, "\n"));
        // The appliance forgets the old password, so a power cut mustn't bring it back.
        if (!error)
            syncFolderOf(path);
        return error;
    }
    return Error::UserUnknown;
}

}  // namespace

bool isThisMachine(std::string_view server) {
    return server == "." || equalsIgnoreCase(server, "localhost") || isComputerName(server) ||
           equalsIgnoreCase(server, dnsName());
}

struct LocalAccounts::Files {
    List users{"/etc/passwd", user::Count}, passwords{"/etc/shadow", shadow::Count},
        groups{"/etc/group", group::Count};
    const std::string failures = failuresFolder();
    std::optional<std::unordered_map<std::string, uint32_t>> logons;  // seconds since 1970, by name
};

LocalAccounts::LocalAccounts(std::string_view server)
    : m_isThisMachine(isThisMachine(server)), m_files(std::make_unique<Files>()) {}

LocalAccounts::~LocalAccounts() = default;

// Why a question isn't answered; None when it is.
ErrorCode LocalAccounts::refusal(std::string_view step) const {
    if (const auto forced = forcedFailure(step))
        return *forced;
    return m_isThisMachine ? Error::None : Error::OtherComputer;
}

Result<AccountPage> LocalAccounts::page(uint32_t from, uint32_t count) {
    if (const ErrorCode error = refusal("accounts.page")) {
        if (error == Error::MoreData)
            return AccountPage{{}, true};
        return Failure{error};
    }
    if (const ErrorCode error = m_files->users.load())
        return Failure{error};
    const std::vector<Fields>& users = m_files->users.lines();
    const size_t begin = std::min<size_t>(from, users.size());
    const size_t end = std::min<size_t>(begin + count, users.size());
    AccountPage page{{}, end < users.size()};
    for (size_t i = begin; i < end; ++i) {
        const std::string& name = users[i][user::Name];
        const uint32_t kind = kindOf(users[i], m_files->passwords.find(name));
        page.entries.push_back({name, kind, uint32_t(i + 1)});
    }
    return page;
}

Result<Account> LocalAccounts::account(std::string_view name) {
    if (const ErrorCode error = refusal("accounts.account"))
        return Failure{error};
    const auto found = m_files->users.find(name);
    const auto password = m_files->passwords.find(name);
    if (!found || (!password && password.code() != Error::UserUnknown))
        return Failure{found ? password.code() : found.code()};

    const Fields& entry = *found;
    Account account{};
    // The full name, an office, two telephones, then anything else.
    const Fields details = splitAny(entry[user::Details], ",");
    account.fullName = details[0];
    account.comment = details.size() > 4 ? details[4] : "";
    account.userId = userId(uidOf(entry));
    account.flags = kindOf(entry, password);
    if (password) {
        if (isDisabled((*password)[shadow::Password]) || hasExpired(*password))
            account.flags |= Disabled;
        if (const auto changed = wholeNumber<int64_t>((*password)[shadow::ChangedOn]))
            account.passwordAge =
                uint32_t(std::max<int64_t>(0, secondsSince1970() - *changed * day));
    }
    struct stat failures;
    if (stat((m_files->failures + std::string(name)).c_str(), &failures) == 0 &&
        failures.st_size > 0)
        account.flags |= LockedOut;
    return account;
}

uint32_t LocalAccounts::lastLogon(std::string_view name) {
    const auto entry = m_files->users.find(name);
    if (!entry)
        return 0;
    auto& logons = m_files->logons;
    if (!logons) {
        logons.emplace();
        for (LastLogon& logon : lastLogons())
            logons->emplace(std::move(logon.user), logon.time);
    }
    return std::max(lastLogonOf(uidOf(*entry)), (*logons)[std::string(recordedName(name))]);
}

Result<std::vector<std::string>> LocalAccounts::groupsOf(std::string_view name) {
    if (const ErrorCode error = refusal("accounts.groups"))
        return Failure{error};
    const auto entry = m_files->users.find(name);
    const ErrorCode unreadable = m_files->groups.load();
    if (!entry || unreadable)
        return Failure{entry ? unreadable : entry.code()};

    std::vector<std::string> names;
    for (const Fields& fields : m_files->groups.lines()) {
        const auto members = splitAny(fields[group::Members], ",");
        if (fields[group::Id] == (*entry)[user::Group] || std::ranges::count(members, name) > 0)
            names.push_back(fields[group::Name]);
    }
    return names;
}

bool LocalAccounts::isAdministrator(std::string_view name, std::u16string_view password) {
    const auto entry = m_files->users.find(name);
    const auto secret = m_files->passwords.find(name);
    const auto groups = groupsOf(name);
    const bool isOne =
        entry && groups && (uidOf(*entry) == 0 || std::ranges::count(*groups, "sudo") > 0);
    return isOne && secret && isPassword(password, (*secret)[shadow::Password]);
}

ErrorCode setAccountPassword(std::string_view name, std::u16string_view password,
                             const Wait& wait) {
    const auto hash = passwordHash(password);
    return hash ? changeShadow(name, *hash, wait) : hash.code();
}

ErrorCode unlockAccount(std::string_view name) {
    const std::string path = failuresFolder() + std::string(name);
    const Descriptor file(
        open(path.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    return file || errno == ENOENT ? ErrorCode(Error::None) : fromErrno(errno);
}

}  // namespace host
