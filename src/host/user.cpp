/*
 * Looks up accounts, translates between uids and the texts and bytes of their ids, and lets a
 * thread act for a user. ActingAs changes the file ids and groups of the calling thread alone and
 * remembers the former ones; the effective uid stays root's, which makes the way back possible.
 * currentUser() and currentUid() follow this change, whereas processUser() goes by the effective
 * uid. Where there are facts for "userIds" or "elevated", they go before what is derived from the
 * uid.
 */
#include "host/user.h"

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <stdexcept>

#include "host/descriptor.h"
#include "host/logons.h"
#include "host/root.h"
#include "host/session.h"
#include "text/strings.h"

namespace host {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view rootId = "S-1-5-18";
constexpr std::string_view userIdPrefix = "S-1-22-1-";

// Points into the Before of this thread's innermost ActingAs, and is null when the thread acts for
// nobody.
thread_local const User* actedFor = nullptr;

// With getpwuid_r() or getpwnam_r().
template <class Key>
std::optional<User> findAccount(int (*find)(Key, passwd*, char*, size_t, passwd**), Key key) {
    std::vector<char> buffer(1024);
    passwd entry;
    passwd* found = nullptr;
    // ERANGE means that the buffer is too small for the entry. Other failures end the loop with
    // found still null, so they look like an unknown account.
    while (find(key, &entry, buffer.data(), buffer.size(), &found) == ERANGE)
        buffer.resize(buffer.size() * 2);
    if (!found)
        return std::nullopt;
    return User{entry.pw_uid, entry.pw_gid, entry.pw_name, entry.pw_dir, entry.pw_shell};
}

// glibc's setgroups() would change all threads.
bool setThreadGroups(const std::vector<gid_t>& groups) {
    return syscall(SYS_setgroups, groups.size(), groups.data()) == 0;
}

// Both calls only ever return the previous id, so ask again.
bool setFileIds(uid_t uid, gid_t gid) {
    setfsgid(gid);
    setfsuid(uid);
    return setfsgid(-1) == static_cast<int>(gid) && setfsuid(-1) == static_cast<int>(uid);
}

using IdTexts = std::map<std::string, std::string>;  // by uid

// A file for each, with the time of his last visit.
std::string visitors() {
    return machineRoot() + "visitors/";
}

using Visit = std::pair<fs::file_time_type, std::string>;

std::vector<Visit> lastVisits(size_t most) {
    std::vector<Visit> visits;
    for (const std::string& id : namesIn(visitors())) {
        // A file that has vanished since the listing gets the earliest time instead of an
        // exception, and so sorts to the end.
        std::error_code isGone;
        visits.emplace_back(fs::last_write_time(visitors() + id, isGone), id);
    }
    std::ranges::sort(visits, std::greater());
    visits.resize(std::min(visits.size(), most));
    return visits;
}

}  // namespace

std::vector<gid_t> groupsOf(const User& user) {
    int count = 32;
    std::vector<gid_t> groups(count);
    while (getgrouplist(user.name.c_str(), user.gid, groups.data(), &count) < 0)
        groups.resize(count);
    // Cuts off the unused entries. They are 0, so setThreadGroups() would otherwise give the user
    // root's group.
    groups.resize(count);
    return groups;
}

void rememberUser(std::string_view id) {
    const std::string file = makeFolder(visitors(), 0755).append(id);
    // Without one there is no more to be done.
    const Descriptor visit(open(file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
    // Opening a file that exists doesn't change its time, so it is set here.
    futimens(visit.get(), nullptr);
}

std::vector<User> recentUsers(size_t most) {
    std::vector<User> users;
    // Each uid counts where it comes first: sessions, then visits, then logons. With most = 2,
    // alice in a session, visits by alice and bob and a logon of carol give alice and bob.
    std::set<uid_t> known;
    const auto add = [&](const auto& user) {
        if (user && known.insert(user->uid).second)
            users.push_back(*user);
    };
    if (const auto all = sessions()) {
        for (const Session& session : *all)
            add(session.user);
    }
    for (const auto& [time, id] : lastVisits(most))
        add(userFromId(id));
    for (const LastLogon& logon : lastLogons(most))
        add(userNamed(logon.user));
    users.resize(std::min(users.size(), most));
    return users;
}

std::string userId(uid_t uid) {
    if (const auto ids = fact<IdTexts>("userIds")) {
        if (const auto id = ids->find(std::to_string(uid)); id != ids->end())
            return id->second;
    }
    return uid == 0 ? std::string(rootId) : std::string(userIdPrefix) + std::to_string(uid);
}

std::string accountableUser(uid_t uid) {
    if (access(systemPath("/run/systemd/users/" + std::to_string(uid)).c_str(), F_OK) == 0)
        return userId(uid);  // he has logged on himself
    for (const std::string& line : linesOf(systemPath("/etc/subuid"))) {  // "alice:100000:65536"
        const size_t first = line.find(':'), second = line.find(':', first + 1);
        const auto start = wholeNumber<uid_t>(line.substr(first + 1, second - first - 1));
        const auto count = wholeNumber<uid_t>(line.substr(second + 1));
        // For the line above, uid 165535 is the last that belongs, as 65535 < 65536. Subtracting
        // avoids the overflow that start + count could have.
        if (start && count && uid >= *start && uid - *start < *count)
            return line.substr(0, first);
    }
    return userId(uid);
}

// The result has one byte for the version, one for the number of parts, six for the authority (the
// most significant first) and four for each part (the least significant first). "S-1-5-18" becomes
// 01 01 00 00 00 00 00 05 12 00 00 00. Text that doesn't fit this form gives an empty result.
std::vector<uint8_t> userIdBytes(std::string_view id) {
    constexpr size_t head = 3, mostParts = 15;
    const std::vector<std::string> fields =
        splitAny(id, "-");  // "S", "1", the authority, the parts
    if (fields.size() < head || fields.size() > head + mostParts || !id.starts_with("S-1-"))
        return {};
    const size_t parts = fields.size() - head;
    std::vector<uint8_t> bytes(8 + 4 * parts);
    bytes[0] = 1;
    bytes[1] = uint8_t(parts);
    const auto authority = wholeNumber<uint64_t>(fields[2]);
    if (!authority || *authority >> 48)
        return {};
    boost::endian::store_big_u48(&bytes[2], *authority);
    for (size_t i = 0; i < parts; ++i) {
        const auto part = wholeNumber<uint32_t>(fields[head + i]);
        if (!part)
            return {};
        boost::endian::store_little_u32(&bytes[8 + 4 * i], *part);
    }
    return bytes;
}

Result<User> userFromId(std::string_view id) {
    std::optional<uid_t> uid;
    if (id == rootId)
        uid = 0;
    else if (id.starts_with(userIdPrefix))
        uid = wholeNumber<uid_t>(id.substr(userIdPrefix.size()));
    // Comes after the rules above, so that a match here wins. The id derived from a uid is still
    // understood when the fact gives that uid another.
    for (const auto& [number, text] : fact<IdTexts>("userIds").value_or(IdTexts())) {
        if (text == id)
            uid = wholeNumber<uid_t>(number);
    }

    const auto user = uid ? findAccount(getpwuid_r, *uid) : std::nullopt;
    return user ? Result<User>(*user) : Failure{Error::AccountUnknown};
}

std::optional<User> userNamed(const std::string& name) {
    return findAccount(getpwnam_r, name.c_str());
}

// A uid without an account gives a user all the same: 100005 gets the gid 100005, the name
// "100005" and the folder "/".
User userOf(uid_t uid) {
    return findAccount(getpwuid_r, uid)
        .value_or(User{uid, uid, std::to_string(uid), "/", "/bin/sh"});
}

User currentUser() {
    return actedFor ? *actedFor : userOf(currentUid());
}

uid_t currentUid() {
    return actedFor ? actedFor->uid : uid_t(setfsuid(-1));
}

User processUser() {
    return userOf(geteuid());
}

bool isElevated() {
    return fact<bool>("elevated").value_or(geteuid() == 0);
}

struct ActingAs::Before {
    User user;  // whom the thread acts for now
    const User* actedFor;
    uid_t uid;
    gid_t gid;
    std::vector<gid_t> groups;
};

ActingAs::ActingAs(const User& user) {
    // Without root's rights the thread can't take on another user's ids. Then m_before stays null,
    // and the destructor has nothing to undo.
    if (geteuid() != 0)
        return;
    giveUserRoot(user);
    m_before = std::make_unique<Before>(user, actedFor, setfsuid(-1), setfsgid(-1));
    m_before->groups.resize(getgroups(0, nullptr));
    m_before->groups.resize(getgroups(m_before->groups.size(), m_before->groups.data()));

    // Going on with root's rights would open the user's links and folders as root.
    if (!setThreadGroups(groupsOf(user)) || !setFileIds(user.uid, user.gid)) {
        // The destructor doesn't run when the constructor throws, so what has been changed is
        // undone here.
        leave();
        throw std::runtime_error("can't act as user " + user.name);
    }
    actedFor = &m_before->user;
}

ActingAs::~ActingAs() {
    if (m_before)
        leave();
}

// Ids, groups and actedFor belong to the thread, so this must run in the one that constructed the
// object, and nested objects must end in reverse order.
void ActingAs::leave() {
    setFileIds(m_before->uid, m_before->gid);
    setThreadGroups(m_before->groups);
    actedFor = m_before->actedFor;
}

// A new thread inherits the file ids and groups of the one that starts it, but not actedFor. If
// that one is acting for a user, this brings the new thread back to the process's own user.
void actForProcess() {
    const uid_t process = geteuid();
    if (static_cast<uid_t>(setfsuid(-1)) == process)
        return;
    setFileIds(process, getegid());
    setThreadGroups(groupsOf(userOf(process)));
}

}  // namespace host
