#pragma once

#include <functional>
#include <string>

// An id that is made once and by which others know this machine from then on.
struct KeptId {
    std::string name;  // of what it is for
    std::function<std::string()> read;
    std::function<std::string()> make;
    std::function<bool(const std::string& id)> store;

    // Makes it when there is none. One that can't be stored, on a full disk for instance, stays
    // the same for as long as the process runs.
    std::string get() const;

    // Call it each minute: stores what couldn't be stored before.
    static void storeAll();
};
