#include "platform/environment_user.h"

#include "host/session.h"

namespace {

// A session that has gone meanwhile answers no to everything.
host::Session ownSession() {
    const uint32_t id = host::ownSession();
    if (const auto sessions = host::sessions()) {
        for (const host::Session& session : *sessions) {
            if (session.id == id)
                return session;
        }
    }
    return {.id = id, .station = {}, .user = {}};
}

}  // namespace

namespace CEnvironmentUser {

std::string GetCurrentProcessUserId() {
    return host::userId(host::currentUser().uid);
}

bool IsUserLoggedIn() {
    return bool(host::consoleUser());
}

bool IsSessionIdle() {
    return ownSession().idle;
}
bool IsWindowsSessionLocked() {
    return ownSession().locked;
}
bool IsLoginScreenActive() {
    return ownSession().greeter;
}
bool IsRemoteSession() {
    return ownSession().remote;
}

}  // namespace CEnvironmentUser
