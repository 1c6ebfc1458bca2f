#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "host/process.h"

// Starts programs, the first argument, without a shell. Inside an Impersonator they run as its
// user and on his desktop. Failures are logged. The arguments arrive as if they had been one
// command line: empty ones are gone, and `NAME=""` has become `NAME=`.

// The process id, or 0. Somebody has to wait for the program.
int shexec_background_argv(const std::vector<std::string>& argv);

// The exit code; nothing when there is no such child or the time is over. Negative: no limit.
std::optional<int> shexec_bg_wait(int process, int milliseconds);

// Waits for the program and gives its exit code with what it wrote to its standard output. The
// code is -1 when it didn't start.
host::Output shexec_foreground_argv(const std::vector<std::string>& argv);

// The program lives on by itself. True when it was started.
bool shexec_background_detached_argv(const std::vector<std::string>& argv);

// Starts it only when `check` has nothing against the opened file, which then is the one that runs,
// and with these variables besides the usual ones.
bool shexec_background_detached_with_authentication(
    const std::vector<std::string>& argv, const std::function<host::ErrorCode(int program)>& check,
    std::map<std::string, std::string> variables = {});

std::vector<int> listProcesses();
std::vector<int> listChildProcesses(int process);
std::vector<int> listProcessThreads(int process);

// The path of the program that a process runs. Empty when it is gone or another user's.
std::string getProcessImagePath(int process);
