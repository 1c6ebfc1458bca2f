// job_runner.exe CONFIG
//
// Does one endpoint job: runs the script in its member "script". CONFIG is the JSON file that the
// agent writes (launch.cpp). The exit code is the script's.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <nlohmann/json.hpp>

#include "host/files.h"
#include "host/process.h"
#include "platform/dir.h"
#include "platform/file.h"

namespace {

constexpr int failed = 125;  // unlike what scripts return

// Makes the script a file that only its owner can read, as it may hold secrets.
CPath writeScript(std::string text, const CDir& folder) {
    if (!text.starts_with("#!"))
        text.insert(0, "#!/bin/sh\n");
    const CPath path = folder / "script";
    if (const host::ErrorCode code =
            host::replaceFile(path.path(), text, FilePerms::ownerOnly().rule()))
        throw std::runtime_error("can't write the script -- " + host::errorText(code));
    std::filesystem::permissions(path.path(), std::filesystem::perms::owner_all);
    return path;
}

int runScript(const CPath& script, const std::string& output) {
    // The script inherits them. In a folder that others can write to, an old file may be a link.
    CFile::remove(output);
    if (!std::freopen(output.c_str(), "wx", stdout) || dup2(STDOUT_FILENO, STDERR_FILENO) < 0)
        throw std::runtime_error("can't write to " + output);
    const auto process = host::start({script.path()});
    const auto exitCode = process ? host::waitFor(*process, {}) : host::Failure{process.code()};
    if (!exitCode)
        throw std::runtime_error("can't run the script -- " + host::errorText(exitCode.code()));
    return *exitCode;
}

int run(const nlohmann::json& configuration) {
    const auto text = [&](const char* name) { return configuration.at(name).get<std::string>(); };
    // First of all: as long as it is there, the agent doesn't start the job again.
    CFile pidFile(text("pid-file"));
    pidFile.removeOnDestroy();
    if (!pidFile.openMode("w"))
        return failed;
    pidFile.writeString(std::to_string(getpid()));
    pidFile.close();

    std::ofstream log(text("runner-output-file"), std::ios::app);
    try {
        const CDir folder = text("work-dir");
        const CPath script = writeScript(configuration.at("job").at("script"), folder);
        folder.chdir();
        if (const std::string proxy = text("http-proxy-url"); !proxy.empty()) {
            setenv("http_proxy", proxy.c_str(), true);
            setenv("https_proxy", proxy.c_str(), true);
        }
        log << "running the script in " << folder.path() << std::endl;
        const int exitCode = runScript(script, text("script-output-file"));
        log << "the script ended with " << exitCode << std::endl;
        return exitCode;
    } catch (const std::exception& error) {
        log << error.what() << std::endl;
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
