#include "host/access.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <string>
#include <vector>

#include "host/user.h"
#include "text/strings.h"

namespace host {

namespace {

// The id that an alias stands for, or the text itself when it is an id; else nothing.
std::string idOf(std::string_view text) {
    static const auto& aliases = *new std::map<std::string_view, std::string>{
        {"SY", "S-1-5-18"},      // the system account
        {"BA", "S-1-5-32-544"},  // administrators
        {"BU", "S-1-5-32-545"},  // users
        {"BG", "S-1-5-32-546"},  // guests
        {"AN", "S-1-5-7"},       // whoever hasn't logged on
        {"LA", "S-1-5-18"},      // the local administrator, who is root as well
        {"AU", "S-1-5-11"},      // whoever has logged on
        {"WD", "S-1-1-0"},       // everyone
        {"CO", "S-1-3-0"},       // whoever creates the object
        {"CG", "S-1-3-1"},       // his group
    };
    if (const auto alias = aliases.find(text); alias != aliases.end())
        return alias->second;
    return userIdBytes(text).empty() ? std::string() : std::string(text);
}

bool isAnyLocalUser(const std::string& id) {
    return id == "S-1-5-32-545" || id == "S-1-5-11" || id == "S-1-1-0";
}

// Guests and the like, of whom there are none here.
bool isAnyStranger(const std::string& id) {
    return id == "S-1-5-32-546" || id == "S-1-5-7";
}

struct Entry {
    bool denies;
    bool inheritOnly;
    std::string id;
};

// Takes "(type;flags;rights;object;inherited object;id)" off the front.
std::optional<Entry> takeEntry(std::string_view& text) {
    const size_t end = text.find(')');
    if (text[0] != '(' || end == std::string_view::npos)
        return std::nullopt;
    const std::vector<std::string> fields = splitAny(text.substr(1, end - 1), ";");
    text.remove_prefix(end + 1);
    if (fields.size() != 6 || (fields[0] != "A" && fields[0] != "D"))
        return std::nullopt;

    Entry entry{fields[0] == "D", false, idOf(fields[5])};
    for (size_t i = 0; i < fields[1].size(); i += 2)
        entry.inheritOnly |= fields[1].compare(i, 2, "IO") == 0;
    return entry.id.empty() ? std::nullopt : std::optional(entry);
}

}  // namespace

Result<AccessRule> AccessRule::parse(std::string_view sddl) {
    constexpr Failure notUnderstood{Error::BadAccessRule};
    const size_t listStart = sddl.find("D:");
    if (listStart == std::string_view::npos)
        return notUnderstood;
    const std::string_view list = sddl.substr(listStart + 2);

    // "O:<id>G:<id>", either may be missing
    std::string_view owner = sddl.substr(0, listStart);
    const size_t groupStart = std::min(owner.find("G:"), owner.size());
    const std::string_view group = owner.substr(groupStart);
    owner = owner.substr(0, groupStart);
    if ((!owner.empty() && (!owner.starts_with("O:") || idOf(owner.substr(2)).empty())) ||
        (!group.empty() && idOf(group.substr(2)).empty()))
        return notUnderstood;

    const size_t firstEntry = std::min(list.find('('), list.size());
    if (list.substr(0, firstEntry).find_first_not_of("PAIR") != std::string_view::npos)
        return notUnderstood;

    bool allowsAll = false;
    bool denies = false;  // can't be kept for a single user, so it counts for all
    std::optional<uid_t> namedUser;
    for (std::string_view rest = list.substr(firstEntry); !rest.empty();) {
        const auto entry = takeEntry(rest);
        if (!entry)
            return notUnderstood;
        if (entry->inheritOnly || isAnyStranger(entry->id))
            continue;
        if (entry->denies)
            denies = true;
        else if (isAnyLocalUser(entry->id))
            allowsAll = true;
        else if (const auto user = userFromId(entry->id); user && user->uid != 0)
            namedUser = user->uid;
    }

    AccessRule rule(allowsAll && !denies ? Reach::LocalUsers : Reach::Owner);
    if (!owner.empty()) {
        const auto user = userFromId(idOf(owner.substr(2)));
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
