#pragma once

#include <sys/socket.h>
#include <sys/types.h>

#include <string>
#include <vector>

#include "host/error.h"
#include "host/session.h"

namespace host {

// An X display, and what its server wants to see before it lets a program in.
struct XDisplay {
    std::string name;     // ":0"
    std::string cookies;  // for a file that XAUTHORITY names
};

// For root, who shows something in a user's place. What his programs know of a display is what he
// wants them to know, so it has to be on this machine and his own or root's, and its cookies are
// read with his rights. They take some seconds at most.
//
// NotFound: there is no X display. NotAllowed: it is another user's.
Result<XDisplay> displayOf(const Session& session);
Result<XDisplay> displayOf(pid_t program, const User& user);

// Who may answer a program that connects to a display of this machine, as ":0": programs try two
// sockets. NotFound: nobody.
Result<std::vector<ucred>> serversOf(const std::string& display);

}  // namespace host
