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
    bool idle = false;
    bool locked = false;
    bool greeter = false;  // shows the login screen
    bool remote = false;
};

Result<std::vector<Session>> sessions();  // session 0 comes first
uint32_t consoleSession();                // 0xFFFFFFFF: none
uint32_t ownSession();
Result<Session> consoleUser();  // NobodyLoggedOn: nobody is logged on

// The variables that a program needs to show itself on the session's desktop.
std::map<std::string, std::string> environmentOf(const Session& session);

}  // namespace host
