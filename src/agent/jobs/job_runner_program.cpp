// job_runner.exe CONFIG
//
// Does one endpoint job: runs the script in its member "script". CONFIG is the JSON file that the
// agent writes (launch.cpp). The exit code is the script's.

#include <unistd.h>

#include <boost/algorithm/string/replace.hpp>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <nlohmann/json.hpp>

#include "agent/jobs/launch.h"
#include "host/files.h"
#include "host/process.h"
#include "host/proxy/proxy_settings.h"
#include "platform/dir.h"
#include "platform/file.h"
#include "text/strings.h"

namespace {

constexpr int failed = 125;  // unlike what scripts return

// Makes the script a file that only its owner can read, as it may hold secrets. Web forms and some
// editors send more than interpreters understand: a mark or an empty line at the beginning, and
// lines that end as on Windows. What names no interpreter is a banner, such as "#!------".
CPath writeScript(std::string text, const CDir& folder) {
    if (constexpr std::string_view mark = "\uFEFF"; text.starts_with(mark))
        text.erase(0, mark.size());
    if (const std::string_view rest = trimLeft(text);
        rest.starts_with("#!") && trimLeft(rest.substr(2)).starts_with('/'))
        text.erase(0, text.size() - rest.size());
    if (text.substr(0, text.find('\n')).ends_with('\r'))
        boost::replace_all(text, "\r\n", "\n");
    if (!text.starts_with("#!"))
        text.insert(0, "#!/bin/sh\n");
    const CPath path = folder / "script";
    if (const host::ErrorCode code =
            host::replaceFile(path.path(), text, FilePerms::ownerOnly().rule()))
        throw std::runtime_error("can't write the script -- " + host::errorText(code));
    std::filesystem::permissions(path.path(), std::filesystem::perms::owner_all);
    return path;
}

// The script inherits them. In a folder that others can write to, an old file may be a link.
// Scripts write to /dev/stderr, too, which empties the file: what follows belongs behind that.
void redirectOutput(const std::string& path) {
    CFile::remove(path);
    if (!std::freopen(path.c_str(), "ax", stdout) || dup2(STDOUT_FILENO, STDERR_FILENO) < 0)
        throw std::runtime_error("can't write to " + path);
    std::error_code unknown;  // to a file server, and then the file stays
    std::filesystem::permissions("/proc/self/fd/1", harlen::outputMark,
                                 std::filesystem::perm_options::add, unknown);
}

// The machine's own proxies come first: they may have a password, or lead to a cache.
void setProxies(const std::string& otherwise) {
    for (const auto& [name, value] : host::machineVariables())
        setenv(name.c_str(), value.c_str(), true);
    for (const char* const name : {"http_proxy", "https_proxy"}) {
        if (!otherwise.empty())
            setenv(name, otherwise.c_str(), false);
    }
    setenv("no_proxy", "localhost,127.0.0.1,::1", false);
}

host::AbortFlag isToEnd = false;

// Whoever wants this process to end means the script, with all that it has started.
host::Result<int> waitForEnd(pid_t script) {
    const auto exitCode = host::waitFor(script, {.abort = &isToEnd});
    if (exitCode.code() != host::Error::Cancelled)
        return exitCode;
    kill(-script, SIGTERM);
    return host::waitFor(script, {});
}

int runScript(const CPath& script) {
    for (const int number : {SIGHUP, SIGINT, SIGTERM})
        signal(number, [](int) { isToEnd = true; });
    // The script leads none, and in this one it has no terminal even where the agent has one.
    setsid();
    const auto process = host::start({script.path()}, {.inOwnGroup = true});
    const auto exitCode = process ? waitForEnd(*process) : host::Failure{process.code()};
    if (exitCode)
        return *exitCode;
    std::string interpreter;
    std::getline(std::ifstream(script.path()), interpreter);
    throw std::runtime_error(
        "can't run the script in " + script.getDirectory() + " with " +
        nlohmann::json(interpreter).dump(-1, ' ', true, nlohmann::json::error_handler_t::replace) +
        " -- " + host::errorText(exitCode.code()));
}

int run(const nlohmann::json& configuration) {
    const auto text = [&](const char* name) { return configuration.at(name).get<std::string>(); };
    // First of all: as long as this process lives, the agent doesn't start the job again.
    CFile pidFile(text("pid-file"));
    if (host::replaceFile(pidFile.path(), std::to_string(getpid()), FilePerms::ownerOnly().rule()))
        return failed;
    pidFile.removeOnDestroy();

    std::ofstream log(text("runner-output-file"), std::ios::app);
    try {
        redirectOutput(text("script-output-file"));
        const CDir folder = text("work-dir");
        const CPath script = writeScript(configuration.at("job").at("script"), folder);
        folder.chdir();
        setProxies(text("http-proxy-url"));
        log << "running the script in " << folder.path() << std::endl;
        const int exitCode = runScript(script);
        log << "the script ended with " << exitCode << std::endl;
        return exitCode;
    } catch (const std::exception& error) {
        log << error.what() << std::endl;
        std::cerr << error.what() << std::endl;
        return failed;
    }
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) {
        std::cerr << "job_runner.exe CONFIG\n";
        return failed;
    }
    try {
        return run(nlohmann::json::parse(std::ifstream(arguments[1])));
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        return failed;
    }
}
