#include "platform/general_exec.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "host/process.h"
#include "host/shell/browser.h"
#include "host/shell/shortcuts.h"
#include "host/shell/task.h"
#include "log/log.h"
#include "platform/command_line_args.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "platform/impersonator.h"
#include "text/command_line.h"
#include "text/strings.h"

using host::Error;
using host::ErrorCode;

namespace {

constexpr auto option = "-general-exec";

bool isNetURL(const std::string& target) {
    constexpr std::array schemes = {"http://", "https://", "ftp://", "mailto:", "about:"};
    return std::ranges::any_of(schemes,
                               [&](auto scheme) { return startsWith(target, scheme, false); });
}

// Links may hold secrets before the host and in their query, and parameters anywhere: those aren't
// logged at all.
std::string loggable(std::string target) {
    target.resize(std::min(target.find('?'), target.size()));
    const size_t user = target.find("://"), host = target.rfind('@');
    if (user != target.npos && host != target.npos && user < host)
        target.erase(user + 3, host - user - 2);
    return target;
}

bool logStarted(pid_t process) {
    LOGF(NONE, DBG1, "general_exec created pid: %X", unsigned(process));
    return true;
}

void check(ErrorCode error, const char* failure) {
    if (!error)
        return;
    std::ostringstream text;
    text << failure << "0x" << std::hex << error;
    throw std::runtime_error(text.str());
}

void startTask(const std::string& program, const std::string& arguments) {
    const auto session = Impersonator::GetToken();
    if (!session)
        throw std::runtime_error("Unable to get Impersonation Token.");

    struct {
        const char* property;
        std::string value;
        const char* failure;
    } const settings[] = {
        {"Description", "Starting " + program + " as Console User.",
         "pRegInfo->put_Description failed: "},
        {"Source", "#PRODUCT", "pRegInfo->put_Source failed: "},
        {"RunLevel", "0", "pPrincipal->put_RunLevel failed: "},
        {"UserId", host::userId(session->user->uid), "pPrincipal->put_UserId failed: "},
        {"AllowDemandStart", "0", "pSettings->put_AllowDemandStart failed: "},
        {"AllowHardTerminate", "0", "pSettings->put_AllowHardTerminate failed: "},
        {"DeleteExpiredTaskAfter", "PT0S",
         "pSettings->put_DeleteExpiredTaskAfter(_bstr_t(\"PT0S\") failed:"},
        {"DisallowStartIfOnBatteries", "0",
         "pSettings->put_DisallowStartIfOnBatteries(VARIANT_FALSE) failed:"},
        {"Enabled", "1", "pSettings->put_Enabled failed: "},
        {"Hidden", "1", "pSettings->put_Hidden failed: "},
        {"Priority", "5", "pSettings->put_Priority failed: "},
        {"StartWhenAvailable", "1", "pSettings->put_StartWhenAvailable failed: "},
        {"Id", "Reg Trigger 1", "pTrigger->put_Id failed: "},
        {"Path", program, "Cannot set path of executable: "},
        {"Arguments", arguments, "Cannot set arguments of executable: "},
    };
    host::Task task;
    for (const auto& [property, value, failure] : settings)
        check(task.set(property, value), failure);
    check(task.start(), "Error registering the Task : ");
}

bool launchAsConsoleUser(const std::string& program, const std::string& arguments) {
    TRACE(NONE, DBG2, "LaunchAsConsoleUser");
    LOG(NONE, DBG2) << "LaunchAsConsoleUser: [" << program << "]";
    try {
        startTask(program, arguments);
        return true;
    } catch (const std::runtime_error& error) {
        LOG(NONE, ERROR) << error.what();
        return false;
    }
}

// Through the user's own choice of programs.
bool open(const std::string& target, const std::string& parameters) {
    const auto process = host::openTarget(target, splitCommandLine(parameters));
    if (process)
        return logStarted(*process);
    if (process.code() == Error::Cancelled)
        LOG(NONE, ERROR) << "FAIL general_exec, user cancelled [" << loggable(target) << "]";
    else
        LOG(NONE, ERROR) << "FAIL general_exec [" << loggable(target) << "][" << process.code()
                         << "](" << host::errorText(process.code()) << ")";
    return false;
}

host::Result<pid_t> startForUser(const std::string& program, const std::string& arguments) {
    const auto session = Impersonator::GetToken();
    if (!session)
        return host::Failure{session.code()};
    auto command = splitCommandLine(arguments);
    command.insert(command.begin(), program);
    return host::startDetached(command, {.session = &*session, .check = {}});
}

}  // namespace

std::vector<std::string> GetDefaultBrowserCommand(const std::string& link) {
    const auto session = Impersonator::GetToken();
    return session ? host::browserCommand(link, &*session) : std::vector<std::string>();
}

bool general_exec(const std::string& target, const std::string& parameters, bool asConsoleUser) {
    TRACE(NONE, DBG1, "general_exec");
    const bool isURL = isNetURL(target);
    LOG(NONE, DBG2) << "isNetURL: " << (isURL ? "true" : "false");
    if (isURL && !parameters.empty())
        LOG(NONE, WARNING) << "given parameters to a network URL will be ignored";
    LOG(NONE, DBG2) << "runAsCurrentConsoleUser: " << (asConsoleUser ? "true" : "false")
                    << ", OSType: " << int(CEnvironment::GetOSType())
                    << " hasElevatedRights: " << (CEnvironment::IsElevated() ? "true" : "false");
    if (!asConsoleUser)
        return open(target, parameters);

    std::string program = target, arguments = parameters;
    if (isURL) {
        const auto browser = GetDefaultBrowserCommand(target);
        if (browser.empty()) {
            LOG(NONE, ERROR) << "unable to determine browser location";
            return false;
        }
        program = browser.front();
        arguments = buildCommandLine({browser.begin() + 1, browser.end()});
    } else if (parameters.empty()) {
        program = CEnvironment::GetExePath().path();
        arguments = buildCommandLine({option, target});
    }
    const auto process = startForUser(program, arguments);
    if (process)
        return logStarted(*process);
    LOG(NONE, ERROR) << (CEnvironment::IsElevated() ? "CreateProcessAsUser" : "CreateProcess")
                     << " failed: " << process.code() << ": " << host::errorText(process.code());
    if (process.code() == Error::ForbiddenByPolicy)
        return false;
    if (launchAsConsoleUser(program, arguments))
        return true;
    return Impersonator::isProcessUser() && !CEnvironment::IsElevated() && open(target, parameters);
}

void generalExecMain() {
    const CCmdLineArgs& arguments = CCmdLineArgs::current();
    const int at = arguments.find(option, 1);
    if (at < 0)
        return;
    if (at + 1 == int(arguments.size())) {
        LOG(UTIL, FATAL_ERROR) << "missing argument after -general-exec";
        exit(1);
    }
    try {
        exit(general_exec(arguments[at + 1], "", false) ? 0 : 1);
    } catch (const std::exception& error) {
        LOG(UTIL, FATAL_ERROR) << "exception while general_exec-ing - " << error.what();
        exit(1);
    }
}
