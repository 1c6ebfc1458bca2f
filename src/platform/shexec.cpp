#include "platform/shexec.h"

#include "log/log.h"
#include "platform/impersonator.h"
#include "runtime/thread.h"
#include "text/command_line.h"

namespace {

using Arguments = std::vector<std::string>;

// What programs expect of their arguments was made for command lines in one text.
Arguments asReceived(const Arguments& argv) {
    return splitCommandLine(buildCommandLine(argv));
}

host::StartOptions options() {
    const host::Session* const session = Impersonator::current();
    return {.session = session, .inheritEnvironment = !session, .check = {}};
}

// The other arguments may hold secrets.
void logFailure(const Arguments& argv, host::ErrorCode code) {
    LOG(UTIL, ERROR) << "error starting '" << (argv.empty() ? "" : argv[0]) << "' -- "
                     << host::errorText(code);
}

bool startAlone(const Arguments& argv, const host::StartOptions& how) {
    const auto started = host::startDetached(asReceived(argv), how);
    if (!started)
        logFailure(argv, started.code());
    return bool(started);
}

}  // namespace

std::vector<int> listProcesses() {
    return host::processes();
}
std::vector<int> listChildProcesses(int process) {
    return host::childrenOf(process);
}
std::vector<int> listProcessThreads(int process) {
    return host::threadsOf(process);
}

std::string getProcessImagePath(int process) {
    auto program = host::programOf(process);
    return program ? *std::move(program) : "";
}

int shexec_background_argv(const Arguments& argv) {
    const auto started = host::start(asReceived(argv), options());
    if (started)
        return *started;
    logFailure(argv, started.code());
    return 0;
}

std::optional<int> shexec_bg_wait(int process, int milliseconds) {
    const auto exitCode = host::waitFor(
        process, {std::chrono::milliseconds(milliseconds), &AThread::current().stopFlag()});
    return exitCode ? std::optional(*exitCode) : std::nullopt;
}

host::Output shexec_foreground_argv(const Arguments& argv) {
    auto output = host::run(asReceived(argv), options());
    if (output)
        return *std::move(output);
    logFailure(argv, output.code());
    return {.exitCode = -1, .text = {}};
}

bool shexec_background_detached_argv(const Arguments& argv) {
    return startAlone(argv, options());
}

bool shexec_background_detached_with_authentication(
    const Arguments& argv, const std::function<host::ErrorCode(int program)>& check,
    std::map<std::string, std::string> variables) {
    host::StartOptions how = options();
    how.check = check;
    how.variables = std::move(variables);
    return startAlone(argv, how);
}
