#pragma once

#include <utmp.h>

#include <string>
#include <vector>

#include "host/testing.h"

namespace host {

// Makes a test's machine remember that these users have logged on, one after another.
inline void useLogons(TestHost& machine, const std::vector<std::string>& users) {
    std::string records;
    for (const std::string& user : users) {
        utmp logon{};
        logon.ut_type = USER_PROCESS;
        user.copy(logon.ut_user, sizeof logon.ut_user);
        records.append(reinterpret_cast<const char*>(&logon), sizeof logon);
    }
    machine.system("/var/log/wtmp", records);
}

}  // namespace host
