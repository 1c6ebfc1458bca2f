#pragma once

#include <string>
#include <vector>

#include "host/session.h"

namespace host {

// The command by which a user's own browser opens a link: the one that he has chosen for such
// links, or else the machine's. Empty: there is none. Without a session for this process's user.
std::vector<std::string> browserCommand(const std::string& link, const Session* session = nullptr);

}  // namespace host
