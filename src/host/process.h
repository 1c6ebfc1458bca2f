#pragma once

#include <sys/types.h>

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "host/error.h"
#include "host/wait.h"

// Starting other programs and looking at those that run.
//
// A program is named by the first argument, by its path or to be found in PATH. It receives the
// arguments exactly as they are; command lines as one text are taken apart in `platform`. It gets
// an empty input, the default signal handling, HOME, USER and SHELL also from a service that has
// none, and no descriptor of ours besides its output. What a program of a session writes is lost.
namespace host {

struct Session;

struct StartOptions {
    // Runs the program as the session's user, in its environment. NobodyLoggedOn: it has none;
    // PrivilegeMissing: it is another's, and only root may start a program for him. What start()
    // starts so belongs to the session from then on: see joinSession().
    const Session* session = nullptr;
    // Our own variables, too, where the session doesn't set them.
    bool inheritEnvironment = true;
    // Asked about the opened program: why it mustn't run, or None. The file that it saw is the one
    // that runs, even when the path has been given another meanwhile; that nobody writes to it is
    // the caller's care.
    std::function<ErrorCode(int program)> check = {};
    // The path of a file that gets what the program writes to its standard output, in place of what
    // was in it. Empty: it writes where we do.
    std::string output = {};
    // Variables in place of any others of their names.
    std::map<std::string, std::string> variables = {};
    // It leads a group of processes. For scripts, as they end their helpers by ending the whole
    // group that they are in. It leads no session: a serial port that the leader of one opens is
    // its terminal, and lost to everybody when it ends.
    bool inOwnGroup = false;
};

// NotFound, NotAllowed (not executable), NotAProgram, or what `check` says.
//
// A started program has to be waited for, as it otherwise stays in the system's list when it has
// ended. To let it live on its own use startDetached(): that program has no terminal, writes
// nowhere and isn't a child of this process.
Result<pid_t> start(const std::vector<std::string>& arguments, const StartOptions& options = {});
Result<pid_t> startDetached(const std::vector<std::string>& arguments,
                            const StartOptions& options = {});

// The exit code as the system keeps it, 0 to 255; 128 + signal of a killed program.
Result<int> waitFor(pid_t child, Wait wait);

struct Output {
    int exitCode;
    std::string text;
};
struct Ended {
    pid_t child;
    int exitCode;
};
// The first of these to end.
Result<Ended> waitForAny(const std::vector<pid_t>& children);

// Runs the program to its end and gives what it wrote to its standard output. What programs that
// it leaves behind write later isn't waited for.
Result<Output> run(const std::vector<std::string>& arguments, const StartOptions& options = {});

ErrorCode kill(pid_t process);

// Lets this process have as many descriptors as the system permits, but no more than 4096, and
// returns how many. Programs that it starts get as few as it began with, as some need that.
size_t allowManyDescriptors();

// For a program that works for the one that started it by start(), and is of no use without it:
// kills this process when that one ends, even by a kill, or has already ended. The end of the
// thread that called start() counts, so that thread has to wait for this process.
void endWithParent();

std::vector<pid_t> processes();
std::optional<uid_t> ownerOf(pid_t process);  // nobody when it has gone
std::vector<pid_t> processesOf(uid_t user);
std::vector<pid_t> childrenOf(pid_t process);
std::vector<pid_t> threadsOf(pid_t process);

// The path of the program that a process runs, also when an upgrade has replaced it meanwhile.
// Only root sees that of another user's process.
Result<std::string> programOf(pid_t process);

// For root: whether root himself has started the program of a process, so that its variables are
// his. Those of a set-user-id program, which is root's, too, are its caller's, and those in a
// container belong to whoever rules there.
bool isStartedByRoot(pid_t process);

}  // namespace host
