#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "host/error.h"
#include "host/user.h"

namespace host {

// A place where a user can sit before a desktop. Session 0 is the services' own and never has a
// user; a login without a desktop, like one over ssh, is no session.
struct Session {
    uint32_t id;
    std::string station;  // "Services", "Console" or ""
    std::optional<User> user;
    std::optional<User> greeter = {};  // shows the login screen there, and is nobody's account
    bool remote = false;
    std::string display = {};  // ":1", where it has several desktops or is a login of another kind
};

Result<std::vector<Session>> sessions();  // session 0 comes first
// Desktops that users have started beside these, as VNC does in a login over ssh, which may have
// ended meanwhile.
std::vector<Session> startedDesktops();
// The one that the machine's own screen shows: a user's, also that of a login screen.
std::optional<Session> console();
uint32_t consoleSession();  // its id; 0xFFFFFFFF: none
// Whether its display may still be to come: the machine has one and was started a moment ago.
bool isConsoleStarting();
// Its user's. NobodyLoggedOn: nobody is logged on there, or something else hides his desktop.
Result<Session> consoleUser();
// The same, or else of those that are hidden the last to have begun. Some desktops are locked by
// the login screen, and the user's work is still open.
std::optional<Session> presentUser();
uint32_t ownSession();
std::string ownDesktop();  // names what shows this process's windows, among those of its user

// What desktops tell the login manager. It is asked each time, for two seconds at most.
bool isIdle(uint32_t session);
bool isLocked(uint32_t session);

// The variables that a program needs to show itself on the session's desktop.
std::map<std::string, std::string> environmentOf(const Session& session);
// What a program has of them.
std::map<std::string, std::string> desktopVariablesOf(pid_t program);

// Makes a program that root has started belong to the session, and no longer to our service: it may
// end when the user logs off, and who looks for services to restart doesn't find ours for its sake.
// Does nothing without systemd.
void joinSession(pid_t program, const Session& session);

}  // namespace host
