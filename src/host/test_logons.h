#pragma once

#include <utmp.h>

#include <cstring>
#include <string>
#include <vector>

#include "host/testing.h"

namespace host {

// Makes a test's machine remember that these users have logged on, one after another, the first
// one second after the beginning of 1970.
inline void useLogons(TestHost& machine, const std::vector<std::string>& users) {
    std::string records;
    utmp logon{};
    logon.ut_type = USER_PROCESS;
    for (const std::string& user : users) {
        ++logon.ut_tv.tv_sec;
        strncpy(logon.ut_user, user.c_str(), sizeof logon.ut_user);
        records.append(reinterpret_cast<const char*>(&logon), sizeof logon);
    }
    machine.system("/var/log/wtmp", records);
}

}  // namespace host
