#pragma once

#include <string>
#include <vector>

#include "host/testing.h"

namespace host {

// A number from 1000 up belongs to a person, a smaller one to the system, which has the password
// "*" or "!". Such a mark before a password disables the account.
struct TestAccount {
    std::string name;
    int uid;
    std::string password = "x";
};

// Gives a test's machine these accounts instead of any others.
inline void useAccounts(TestHost& machine, const std::vector<TestAccount>& accounts) {
    std::string users, passwords, groups;
    for (const auto& [name, uid, password] : accounts) {
        const std::string id = std::to_string(uid);
        users += name + ":x:" + id + ":" + id + "::/:/bin/sh\n";
        passwords += name + ":" + password + ":19000:0:99999:7:::\n";
        groups += name + ":x:" + id + ":\n";
    }
    machine.system("/etc/passwd", users);
    machine.system("/etc/shadow", passwords);
    machine.system("/etc/group", groups);
}

// Where pam_faillock counts the log-ons that have failed.
inline std::string failuresOf(const TestHost& machine, const std::string& name) {
    return machine.path() + "system/var/run/faillock/" + name;
}
inline void lockOut(TestHost& machine, const std::string& name) {
    machine.system("/var/run/faillock/" + name, std::string(3 * 64, 'x'));
}

}  // namespace host
