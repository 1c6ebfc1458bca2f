#pragma once

#include <sys/types.h>

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "host/files.h"

// The folders that hold everything this layer keeps or pretends, and the facts about the
// machine that override the real ones. For the other files of src/host only.
//
// HARLEN_HOST_ROOT names one folder for all of it. Without the variable a user's process has a
// root of its own and reads the machine-wide one of the service where that exists. Paths end
// with "/". A root that somebody else could write to throws std::runtime_error, and so does a
// damaged machine.json.
namespace host {

struct User;

// Makes a folder that is missing, with those above it, and returns its path. Other users need what
// root makes, so there the mode holds whatever the umask. Whoever needs the folder sees it when
// this has failed.
std::string makeFolder(std::string path, mode_t mode);

std::string ownRoot();
std::string machineRoot();

// Where the pipes and locks of a root lie, or of a folder in it. The machine's own need no disk.
std::string runFolder(const std::string& root);

// The folder that belongs to one user, where his own processes look for it too. It is made when
// it is missing and this thread acts for that user.
std::string userRoot(uid_t uid);
// Makes it for somebody else. He can't where HARLEN_HOST_ROOT has put it into a folder of root's,
// so root does this before it acts for him or starts his program. Elsewhere it does nothing.
void giveUserRoot(const User& user);
// Removes the folders in which currentUser() has nothing.
void tidyUserRoot();

// A variable that this process was started with; empty when there is none.
std::string fromEnvironment(const char* name);

// Where to find a path of the operating system: below `system/` when a test has put that there.
std::string systemPath(std::string_view path);

// machine.json as it stands now; an empty object when there is none.
nlohmann::json machineFacts();

[[noreturn]] void throwDamaged(std::string_view file, std::string_view reason);

template <class T>
std::optional<T> fact(const char* name) {
    const auto facts = machineFacts();
    const auto found = facts.find(name);
    if (found == facts.end())
        return std::nullopt;
    try {
        return found->get<T>();
    } catch (const nlohmann::json::exception& e) {
        throwDamaged("machine.json", e.what());
    }
}

// A number that may also be written as a hexadecimal text ("0x14180101").
uint32_t numberOf(const nlohmann::json& value);

// What a file of lines like NAME="text" gives a name; nothing when it doesn't.
std::string variableIn(const std::string& file, std::string_view name);

}  // namespace host
