#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"

namespace host {

struct User {
    uid_t uid;
    gid_t gid;
    std::string name, home, shell;
};

// The text that identifies a user in stored files and to peers: "S-1-5-18" for root, else
// "S-1-22-1-" and the uid.
std::string userId(uid_t uid);
// Who answers for what that user does: he himself or, for one of the subordinate ids that
// /etc/subuid gives to users, the one whom that file names. A directory's users may have ids in
// such a range, but they log on.
std::string accountableUser(uid_t uid);
// The binary form; empty for a malformed text.
std::vector<uint8_t> userIdBytes(std::string_view id);
Result<User> userFromId(std::string_view id);  // AccountUnknown: no such user
std::optional<User> userNamed(const std::string& name);
// Also for a uid without an account, which then has the home "/" and its number as name.
User userOf(uid_t uid);
std::vector<gid_t> groupsOf(const User& user);
// Those who are logged on or were lately, the last one first. A directory may have fifty thousand
// users; these are few enough to look into the home of each, though it has to be mounted for that.
std::vector<User> recentUsers(size_t most = 100);
// For those whom the system may have no record of, as it has none of who comes by xrdp or VNC.
void rememberUser(std::string_view id);

User currentUser();  // whom this thread acts for, else the process's user
uid_t currentUid();  // his number, without a look at the list of users
User processUser();
bool isElevated();

// Makes the calling thread open files as another user while the object lives. Programs that it
// starts aren't affected. Without root it does nothing. Throws std::runtime_error rather than let
// the thread go on with root's rights.
//
// A thread started meanwhile inherits the user and keeps him, until it calls actForProcess().
class ActingAs {
public:
    explicit ActingAs(const User& user);
    ~ActingAs();
    ActingAs(const ActingAs&) = delete;
    ActingAs& operator=(const ActingAs&) = delete;

private:
    void leave();

    struct Before;
    std::unique_ptr<Before> m_before;  // null when nothing has changed
};

// Ends what the calling thread has inherited from a creator that acted for another user. The
// first call of every thread that outlives such a moment.
void actForProcess();

}  // namespace host
