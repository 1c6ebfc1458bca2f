#pragma once

#include <mutex>
#include <string_view>
#include <utility>

#include "host/descriptor.h"
#include "host/files.h"
#include "host/wait.h"

namespace host {

// Makes a program run once, either on each desktop of a user or on the machine. It is held while
// the object lives and ends with the process, however that ends.
class InstanceLock {
public:
    enum class Reach { Session, System };

    // Never waits. Exists: taken; NotAllowed: taken by another user, or in a session that its user
    // can't write to his folders.
    static Result<InstanceLock> take(std::string_view name, Reach reach);

    // Asks the holder, if there is one, to end. It hears that in waitForRequest(), which is true
    // from then on; false when the wait is over.
    static void askToEnd(std::string_view name, Reach reach);
    bool waitForRequest(Wait wait);

private:
    InstanceLock(FileLock lock, Descriptor requests)
        : m_lock(std::move(lock)), m_requests(std::move(requests)) {}

    FileLock m_lock;
    Descriptor m_requests;
};

// Keeps threads and processes apart that work on the same thing for the same user: the one that
// currentUser() gave where the object was made. Objects of one name are one mutex, and a thread
// that holds it may lock it again. For files that are replaced whole it is only needed by who
// reads in order to write.
class NamedMutex {
public:
    explicit NamedMutex(std::string_view name);

    // Holds the mutex for a scope. The lock doesn't own it when the wait is over or the lock's file
    // can't be made. What a dead process held is free.
    using Lock = std::unique_lock<NamedMutex>;
    [[nodiscard]] Lock hold(const Wait& wait = {});
    void unlock();  // for Lock

private:
    struct State;
    State& m_state;
};

}  // namespace host
