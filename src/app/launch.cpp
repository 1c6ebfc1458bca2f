#include "app/launch.h"

#include "agent/update/installation.h"
#include "host/process.h"
#include "host/session.h"
#include "log/config.h"
#include "log/log.h"
#include "platform/folders.h"
#include "platform/shexec.h"
#include "text/command_line.h"

namespace {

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
        command, [&](int file) { return verifyInstallerSignature(program, SignedCode(file)); });
}
