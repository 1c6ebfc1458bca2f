#include "app/launch.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "agent/update/installation.h"
#include "host/process.h"
#include "host/proxy/proxy_settings.h"
#include "host/session.h"
#include "log/config.h"
#include "log/log.h"
#include "platform/folders.h"
#include "platform/shexec.h"
#include "runtime/clocks.h"
#include "text/command_line.h"

namespace {

// Its process, or 0.
pid_t launchUIIntoSession(const host::Session& session) {
    TRACE(NONE, DBG1, "launchUIIntoSession");
    const std::vector<std::string> command = {CEnvironment::GetExePath().path(), "--ui"};
    const auto started =
        host::start(command, {.session = &session, .inheritEnvironment = false, .check = {}});
    if (started.code() == host::Error::NobodyLoggedOn ||
        started.code() == host::Error::PrivilegeMissing)
        LOGF(NONE, ERROR, "FAIL WTSQueryUserToken: %u", started.code());
    else if (!started)
        LOG(NONE, ERROR) << "failed to launch into sessionId " << session.id << " -- "
                         << started.code() << " [" << buildCommandLine(command) << "]";
    return started ? *started : 0;
}

// Until the last of them has ended, as somebody has to wait for them.
void watchUIs(std::map<pid_t, uint32_t> sessions) {
    constexpr int isThereAlready = 31;
    const clocks::Seconds start = clocks::monotonicSeconds();
    while (!sessions.empty()) {
        std::vector<pid_t> processes;
        for (const auto& [process, session] : sessions)
            processes.push_back(process);
        const auto ended = host::waitForAny(processes);
        if (!ended)
            return;
        if (ended->exitCode && ended->exitCode != isThereAlready &&
            clocks::monotonicSeconds() < start + 10)
            LOG(HARLEN_CLIENT, ERROR) << "the --ui process of session " << sessions[ended->child]
                                      << " ended at once with " << ended->exitCode;
        sessions.erase(ended->child);
    }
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
    std::map<pid_t, uint32_t> launched;
    const auto launch = [&](const host::Session& session) {
        LOG(HARLEN_CLIENT, INFO) << "session: " << session.id << "  station: " << session.station;
        if (session.station == "Services")
            LOG(HARLEN_CLIENT, INFO) << "skip";
        else if (const pid_t process = launchUIIntoSession(session))
            launched[process] = session.id;
    };
    std::ranges::for_each(*sessions, launch);
    std::ranges::for_each(host::startedDesktops(), launch);
    watchUIs(std::move(launched));
}

bool launchSupportSession(const std::string& program, const std::string& startInfo,
                          const harlen::Desktop& desktop) {
    std::vector<std::string> command = {program, "--start-info", startInfo};
    if (const std::string log = tavloLogFileBeside("-launch-ovin", tavlo::Level::DBG1);
        !log.empty())
        command.insert(command.end(), {"--log", log});
    std::map<std::string, std::string> variables = desktop;
    variables.merge(host::machineVariables());
    return shexec_background_detached_with_authentication(
        command, [&](int file) { return verifyInstallerSignature(program, SignedCode(file)); },
        variables);
}
