#include "host/access.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <span>
#include <string>
#include <vector>

#include "host/user.h"
#include "text/strings.h"

namespace host {

namespace {

// Whom a rule names, by an id or its alias.
using Names = std::span<const std::string_view>;
constexpr std::string_view anyLocalUser[] = {"BU", "S-1-5-32-545",  // users
                                             "AU", "S-1-5-11",      // whoever has logged on
                                             "WD", "S-1-1-0"};      // everyone
constexpr std::string_view anyStranger[] = {"BG", "S-1-5-32-546",   // guests
                                            "AN", "S-1-5-7"};       // whoever hasn't logged on
// The system, its administrators, and who creates the object with his group.
constexpr std::string_view others[] = {"SY", "BA", "LA", "CO", "CG"};

bool isAmong(Names names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

bool isName(std::string_view name) {
    return isAmong(anyLocalUser, name) || isAmong(anyStranger, name) || isAmong(others, name) ||
           !userIdBytes(name).empty();
}

struct Entry {
    bool denies, inheritOnly;
    std::string name;
};

// Takes "(type;flags;rights;object;inherited object;id)" off the front.
std::optional<Entry> takeEntry(std::string_view& text) {
    const size_t end = text.find(')');
    if (text[0] != '(' || end == std::string_view::npos)
        return std::nullopt;
    const std::vector<std::string> fields = splitAny(text.substr(1, end - 1), ";");
    text.remove_prefix(end + 1);
    if (fields.size() != 6 || (fields[0] != "A" && fields[0] != "D") || !isName(fields[5]))
        return std::nullopt;

    Entry entry{fields[0] == "D", false, fields[5]};
    for (size_t i = 0; i < fields[1].size(); i += 2)
        entry.inheritOnly |= fields[1].compare(i, 2, "IO") == 0;
    return entry;
}

// "O:<name>", or nothing.
bool isField(std::string_view text, std::string_view start) {
    return text.empty() || (text.starts_with(start) && isName(text.substr(start.size())));
}

}  // namespace

Result<AccessRule> AccessRule::parse(std::string_view sddl) {
    constexpr Failure notUnderstood{Error::BadAccessRule};
    const size_t listStart = sddl.find("D:"), groupStart = std::min(sddl.find("G:"), listStart);
    if (listStart == sddl.npos)
        return notUnderstood;
    const std::string_view owner = sddl.substr(0, groupStart), list = sddl.substr(listStart + 2);
    if (!isField(owner, "O:") || !isField(sddl.substr(groupStart, listStart - groupStart), "G:"))
        return notUnderstood;

    const size_t firstEntry = std::min(list.find('('), list.size());
    if (list.substr(0, firstEntry).find_first_not_of("PAIR") != list.npos)
        return notUnderstood;

    bool allowsAll = false;
    bool denies = false;  // can't be kept for a single user, so it counts for all
    std::optional<uid_t> namedUser;
    for (std::string_view rest = list.substr(firstEntry); !rest.empty();) {
        const auto entry = takeEntry(rest);
        if (!entry)
            return notUnderstood;
        if (entry->inheritOnly || isAmong(anyStranger, entry->name))
            continue;
        if (entry->denies)
            denies = true;
        else if (isAmong(anyLocalUser, entry->name))
            allowsAll = true;
        else if (const auto user = userFromId(entry->name); user && user->uid != 0)
            namedUser = user->uid;
    }

    AccessRule rule(allowsAll && !denies ? Reach::LocalUsers : Reach::Owner);
    if (!owner.empty()) {
        const auto user = userFromId(owner.substr(2));
        rule.m_owner = user ? user->uid : 0;
    } else if (rule.isOwnerOnly()) {
        rule.m_owner = namedUser;
    }
    return rule;
}

ErrorCode AccessRule::applyTo(int file) const {
    if (isDefault())
        return Error::None;
    struct stat status;
    if (fstat(file, &status) != 0)
        return fromErrno(errno);

    const mode_t mode = isOwnerOnly() ? 0600 : 0644;
    const mode_t enter = isOwnerOnly() ? 0100 : 0111;
    if (fchmod(file, S_ISDIR(status.st_mode) ? mode | enter : mode) != 0)
        return fromErrno(errno);
    if (m_owner && currentUid() == 0 && fchown(file, *m_owner, -1) != 0)
        return fromErrno(errno);
    return Error::None;
}

mode_t AccessRule::pipeMode() const {
    return m_reach == Reach::LocalUsers ? 0666 : 0600;
}

}  // namespace host
