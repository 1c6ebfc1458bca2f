#include "app/launch.h"

#include <future>
#include <map>
#include <mutex>
#include <thread>

#include "agent/update/installation.h"
#include "host/files.h"
#include "host/process.h"
#include "host/session.h"
#include "host/wait.h"
#include "log/config.h"
#include "log/log.h"
#include "platform/folders.h"
#include "platform/shexec.h"
#include "text/command_line.h"

using namespace std::chrono_literals;

namespace {

using Variables = std::map<std::string, std::string>;

void launchUIIntoSession(const host::Session& session) {
    TRACE(NONE, DBG1, "launchUIIntoSession");
    const std::vector<std::string> command = {CEnvironment::GetExePath().path(), "--ui"};
    const auto started = host::startDetached(
        command, {.session = &session, .inheritEnvironment = false, .check = {}});
    if (started.code() == host::Error::NobodyLoggedOn ||
        started.code() == host::Error::PrivilegeMissing)
        LOGF(NONE, ERROR, "FAIL WTSQueryUserToken: %u", started.code());
    else if (!started)
        LOG(NONE, ERROR) << "failed to launch into sessionId " << session.id << " -- "
                         << started.code() << " [" << buildCommandLine(command) << "]";
}

// What shows a program of root's on the desktop of the user at the console: DISPLAY and XAUTHORITY.
//
// The values are that user's. So he can't have root connect elsewhere or read what he may not, it
// gets a copy of his cookies, read with his rights.
Variables desktopOfConsole() {
    const auto session = host::consoleUser();
    if (!session)
        return {};
    Variables his = host::environmentOf(*session);
    const std::string display = his["DISPLAY"];
    if (!display.starts_with(':') || display.find_first_not_of("0123456789.", 1) != display.npos)
        return {};
    if (his["XAUTHORITY"].empty())
        his["XAUTHORITY"] = his["HOME"] + "/.Xauthority";
    const auto cookies = [&] {
        const host::ActingAs asUser(*session->user);
        return host::readFile(his["XAUTHORITY"], 0, 1 << 20);
    }();
    Variables ours = {{"DISPLAY", display}};
    const std::string copy = (CEnvironment::GetTempDir() / "launch-xauthority").path();
    if (cookies && !host::replaceFile(copy, *cookies, host::AccessRule::ownerOnly()))
        ours["XAUTHORITY"] = copy;
    return ours;
}

// The user's home may lie on a server that has died. Then one thread waits for it, and no more.
Variables desktopOfConsoleInTime() {
    static std::timed_mutex& looking = *new std::timed_mutex;
    std::packaged_task<Variables()> look([] {
        const auto lock = host::lockWithin(looking, host::Wait{2s});
        return lock ? desktopOfConsole() : Variables();
    });
    auto desktop = look.get_future();
    std::thread(std::move(look)).detach();
    return desktop.wait_for(3s) == std::future_status::ready ? desktop.get() : Variables();
}

}  // namespace

void launchUIIntoAllSessions() {
    TRACE(HARLEN_CLIENT, DBG1, "launchUIIntoAllSessions");
    const auto sessions = host::sessions();
    if (!sessions) {
        LOG(HARLEN_CLIENT, ERROR) << "failed to enumerate sessions to launch --ui processes -- "
                                  << sessions.code();
        return;
    }
    for (const host::Session& session : *sessions) {
        LOG(HARLEN_CLIENT, INFO) << "session: " << session.id << "  station: " << session.station;
        if (session.station == "Services")
            LOG(HARLEN_CLIENT, INFO) << "skip";
        else
            launchUIIntoSession(session);
    }
}

bool launchSupportSession(const std::string& program, const std::string& startInfo) {
    std::vector<std::string> command = {program, "--start-info", startInfo};
    if (const std::string log = tavloLogFileBeside("-launch-ovin", tavlo::Level::DBG1);
        !log.empty())
        command.insert(command.end(), {"--log", log});
    return shexec_background_detached_with_authentication(
        command, [&](int file) { return verifyInstallerSignature(program, SignedCode(file)); },
        desktopOfConsoleInTime());
}
