#include "agent/support/desktop.h"

#include <cstdlib>
#include <stdexcept>

#include "host/files.h"
#include "host/x_display.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "runtime/thread.h"

using namespace std::chrono_literals;

namespace harlen {
namespace {

// Root reads nothing of the user's, so it gets a copy of his cookies. Nor does it ask his X server
// for a bus, which may answer with a program to run.
Desktop open(const host::XDisplay& display, const host::User& user) {
    Desktop desktop = {{"DISPLAY", display.name}};
    if (CEnvironment::IsElevated())
        desktop["DBUS_SESSION_BUS_ADDRESS"] = "disabled:";
    const std::string copy =
        (CEnvironment::GetTempDir() / ("launch-xauthority-" + std::to_string(user.uid))).path();
    if (!display.cookies.empty() &&
        !host::replaceFile(copy, display.cookies, host::AccessRule::ownerOnly()))
        desktop["XAUTHORITY"] = copy;
    return desktop;
}

}  // namespace

Desktop desktopOfConsole() {
    // An agent that a user has installed for himself is where he is.
    if (!CEnvironment::IsElevated() && getenv("DISPLAY"))
        return {};
    std::optional<host::Session> session;
    host::Result<host::XDisplay> display = host::Failure{host::Error::NotFound};
    do {
        session = host::console();
        if (session)
            display = host::displayOf(*session);
    } while (!display && host::isConsoleStarting() && interruptibleSleep(1s));
    if (!display) {
        LOG(HARLEN_CLIENT, WARNING)
            << "The support session has no screen, as the machine's own shows no X display, but "
               "text or Wayland -- "
            << host::errorText(display.code());
        return {};
    }
    if (session->greeter && session->greeter->name.ends_with("gdm"))
        LOG(HARLEN_CLIENT, WARNING) << "The support session sees and operates the log-on screen, "
                                       "but GNOME's hides the session's own window.";
    return open(*display, session->user ? *session->user : *session->greeter);
}

Desktop desktopOf(pid_t program, const std::string& userId) {
    const auto user = host::userFromId(userId);
    const auto display = user ? host::displayOf(program, *user) : host::Failure{user.code()};
    if (!display)
        throw std::runtime_error("the user has no desktop for a support session -- " +
                                 host::errorText(display.code()));
    return open(*display, *user);
}

}  // namespace harlen
