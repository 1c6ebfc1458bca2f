#include "host/process.h"

#include <fcntl.h>
#include <grp.h>
#include <link.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <sstream>

#include "host/descriptor.h"
#include "host/root.h"
#include "host/session.h"
#include "text/strings.h"

namespace host {

namespace fs = std::filesystem;

namespace {

// All that a new process needs. Between fork and exec it may only do what a signal handler may,
// so nothing is looked up or allocated there.
struct Launch {
    std::string path;
    std::vector<std::string> arguments;
    std::vector<std::string> environment;
    Descriptor checkedProgram;  // run instead of `path`
    bool isScript = false;      // its interpreter opens it once more, through the descriptor
    std::optional<User> user;   // another one
    std::string uid;
    std::vector<gid_t> groups;
    std::optional<rlimit> processes;
    Descriptor output;
    bool silent = false;  // what it writes elsewhere is lost
    bool inOwnGroup = false;
    bool detached = false;
};

// What the new process says of itself: once when it begins, and again when it can't go on.
struct Report {
    pid_t process = 0;
    int error = 0;
};

void send(int pipe, int error) {
    const Report report{getpid(), error};
    [[maybe_unused]] const ssize_t sent = write(pipe, &report, sizeof report);
}

[[noreturn]] void fail(int pipe) {
    send(pipe, errno);
    _exit(127);
}

// The system calls themselves: glibc's functions would also look for other threads.
bool become(const User& user, const std::string& uid, const std::vector<gid_t>& groups) {
    // Whom the audit names for what he does. Not every machine lets us.
    const int audited = open("/proc/self/loginuid", O_WRONLY | O_CLOEXEC);
    [[maybe_unused]] const ssize_t written = write(audited, uid.data(), uid.size());
    return syscall(SYS_setgroups, groups.size(), groups.data()) == 0 &&
           syscall(SYS_setresgid, user.gid, user.gid, user.gid) == 0 &&
           syscall(SYS_setresuid, user.uid, user.uid, user.uid) == 0;
}

std::atomic<rlim_t> descriptorsAtStart = 0;  // 0: it still has so many

[[noreturn]] void execute(const Launch& launch, char* const* arguments, char* const* environment,
                          int pipe) {
    if (launch.detached) {
        setsid();
        const pid_t child = _Fork();
        if (child > 0)
            _exit(0);
        if (child < 0)
            fail(pipe);
    }
    if (launch.inOwnGroup)
        setpgid(0, 0);
    send(pipe, 0);

    for (int number = 1; number < NSIG; ++number)
        signal(number, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);

    if (rlimit limit{}; descriptorsAtStart && getrlimit(RLIMIT_NOFILE, &limit) == 0) {
        limit.rlim_cur = descriptorsAtStart;
        setrlimit(RLIMIT_NOFILE, &limit);
    }

    if (launch.processes)
        setrlimit(RLIMIT_NPROC, &*launch.processes);

    // Whom the starting thread acts for is its own affair.
    syscall(SYS_setfsgid, getegid());
    syscall(SYS_setfsuid, geteuid());

    const int nowhere = open("/dev/null", O_RDWR | O_CLOEXEC);
    dup2(nowhere, STDIN_FILENO);
    if (launch.silent) {
        dup2(nowhere, STDOUT_FILENO);
        dup2(nowhere, STDERR_FILENO);
    }
    if (launch.output)
        dup2(launch.output.get(), STDOUT_FILENO);
    // Other threads may have opened some without the flag.
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    if (launch.isScript)
        fcntl(launch.checkedProgram.get(), F_SETFD, 0);

    if (launch.user && !become(*launch.user, launch.uid, launch.groups))
        fail(pipe);
    if (launch.checkedProgram)
        fexecve(launch.checkedProgram.get(), arguments, environment);
    else
        execve(launch.path.c_str(), arguments, environment);
    fail(pipe);
}

std::vector<char*> pointersTo(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

pid_t reap(pid_t child, int* status, int options) {
    pid_t ended;
    do {
        ended = waitpid(child, status, options);
    } while (ended < 0 && errno == EINTR);
    return ended;
}

struct Pipe {
    Descriptor reader, writer;

    static Result<Pipe> make() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            return Failure{fromErrno(errno)};
        return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
    }
};

Result<pid_t> launch(Launch launch) {
    const std::vector<char*> arguments = pointersTo(launch.arguments);
    const std::vector<char*> environment = pointersTo(launch.environment);

    // One at a time: until it executes, a new process holds copies of all our descriptors. One
    // that another thread writes a program through would make that program busy.
    static std::mutex starting;
    const std::lock_guard lock(starting);

    auto pipe = Pipe::make();
    if (!pipe)
        return Failure{pipe.code()};

    // No handler of ours may run in the new process: it shares our pipes.
    sigset_t all, previous;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &previous);
    const pid_t child = _Fork();  // fork() would wait for locks that the child doesn't need
    if (child == 0)
        execute(launch, arguments.data(), environment.data(), pipe->writer.get());
    const int forkError = errno;
    pthread_sigmask(SIG_SETMASK, &previous, nullptr);
    if (child < 0)
        return Failure{fromErrno(forkError)};
    pipe->writer = Descriptor();

    // The pipe ends when the program runs. A user can halt one of his before that, and would keep
    // all others from starting.
    Report report;
    const ErrorCode over = waitUntil(Wait{std::chrono::seconds(10)}, [&](auto slice) {
        pollfd news{pipe->reader.get(), POLLIN, 0};
        while (poll(&news, 1, int(slice.count())) > 0) {
            if (read(pipe->reader.get(), &report, sizeof report) == 0)
                return true;
        }
        return false;
    });
    if (over)
        kill(report.process ? report.process : child);

    const bool runs = !over && report.process && !report.error;
    if (launch.detached || !runs)
        reap(child, nullptr, 0);
    return runs ? Result(report.process) : Failure{over ? over : fromErrno(report.error)};
}

Result<std::string> findProgram(const std::string& name) {
    if (name.find('/') != std::string::npos)
        return name;
    const std::string path = fromEnvironment("PATH");
    for (const std::string& folder :
         splitAny(path.empty() ? "/usr/local/bin:/usr/bin:/bin" : path, ":")) {
        const std::string candidate = folder + "/" + name;
        std::error_code missing;
        if (fs::is_regular_file(candidate, missing) && access(candidate.c_str(), X_OK) == 0)
            return candidate;
    }
    return Failure{Error::NotFound};
}

std::string folderOf(pid_t process) {
    return "/proc/" + std::to_string(process);
}

// How many processes his log-on lets him have, as the system shows it to everybody. Some of his
// programs allow themselves fewer, or no others at all, so the greatest limit counts.
std::optional<rlimit> processLimitOf(const User& user) {
    constexpr std::string_view name = "Max processes ";
    std::optional<rlimit> greatest;
    for (const pid_t process : processesOf(user.uid)) {
        for (const std::string& line : linesOf(folderOf(process) + "/limits")) {
            std::string soft, hard;
            if (!line.starts_with(name) ||
                !(std::istringstream(line.substr(name.size())) >> soft >> hard))
                continue;
            const rlimit limit{wholeNumber<rlim_t>(soft).value_or(RLIM_INFINITY),
                               wholeNumber<rlim_t>(hard).value_or(RLIM_INFINITY)};
            if (limit.rlim_cur > (greatest ? greatest->rlim_cur : 0))
                greatest = limit;
        }
    }
    return greatest;
}

std::vector<std::string> environmentFor(const StartOptions& options) {
    std::map<std::string, std::string> variables = options.variables;
    if (options.session)
        variables.merge(environmentOf(*options.session));
    if (options.inheritEnvironment) {
        for (char** own = environ; *own; ++own) {
            const std::string_view line(*own);
            const size_t equals = line.find('=');
            if (equals != line.npos)
                variables.emplace(line.substr(0, equals), line.substr(equals + 1));
        }
    }
    if (!options.session && !(variables.contains("HOME") && variables.contains("USER") &&
                              variables.contains("SHELL"))) {
        const User user = processUser();
        variables.merge(std::map<std::string, std::string>{
            {"HOME", user.home}, {"USER", user.name}, {"SHELL", user.shell}});
    }
    std::vector<std::string> lines;
    for (const auto& [name, value] : variables)
        lines.push_back(name + "=" + value);
    return lines;
}

// Some versions of the C library declare pidfd_open() in a way that C++ can't link.
Descriptor openProcess(pid_t process) {
    return Descriptor(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
}

ErrorCode openForCheck(Launch& launch, const std::function<ErrorCode(int)>& check) {
    launch.checkedProgram = Descriptor(open(launch.path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!launch.checkedProgram)
        return fromErrno(errno);
    if (const ErrorCode refused = check(launch.checkedProgram.get()))
        return refused;
    std::array<char, 2> start{};
    launch.isScript = pread(launch.checkedProgram.get(), start.data(), start.size(), 0) == 2 &&
                      start == std::array{'#', '!'};
    return Error::None;
}

Result<Launch> prepare(const std::vector<std::string>& arguments, const StartOptions& options) {
    if (const auto forced = forcedFailure("process.start"))
        return Failure{*forced};
    const auto holdsNul = [](const std::string& text) { return text.find('\0') != text.npos; };
    if (arguments.empty() || std::any_of(arguments.begin(), arguments.end(), holdsNul))
        return Failure{Error::BadParameter};

    Launch launch;
    if (options.session) {
        if (!options.session->user)
            return Failure{Error::NobodyLoggedOn};
        launch.silent = true;
        if (options.session->user->uid != geteuid()) {
            if (geteuid() != 0)
                return Failure{Error::PrivilegeMissing};
            launch.user = options.session->user;
            launch.uid = std::to_string(launch.user->uid);
            giveUserRoot(*launch.user);
            launch.groups = groupsOf(*launch.user);
            launch.processes = processLimitOf(*launch.user);
        }
    }

    auto path = findProgram(arguments.front());
    if (!path)
        return Failure{path.code()};
    launch.path = *std::move(path);
    if (options.check)
        if (const ErrorCode refused = openForCheck(launch, options.check))
            return Failure{refused};
    if (!options.output.empty()) {
        launch.output = Descriptor(
            open(options.output.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        if (!launch.output)
            return Failure{fromErrno(errno)};
    }
    launch.arguments = arguments;
    launch.environment = environmentFor(options);
    launch.inOwnGroup = options.inOwnGroup;
    return launch;
}

int exitCode(int status) {
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

// The entries of a folder of /proc that stand for processes or threads.
std::vector<pid_t> numbersIn(const std::string& folder) {
    std::vector<pid_t> numbers;
    for (const std::string& name : namesIn(folder)) {
        if (const auto number = wholeNumber<pid_t>(name))
            numbers.push_back(*number);
    }
    return numbers;
}

// Who started its program, whatever rights that has taken or dropped since. In a user's own
// namespace he is 0.
std::optional<uid_t> starterOf(pid_t process) {
    const auto vector = readFile(folderOf(process) + "/auxv");
    ElfW(auxv_t) entry;
    for (size_t at = 0; vector && at + sizeof entry <= vector->size(); at += sizeof entry) {
        memcpy(&entry, vector->data() + at, sizeof entry);
        if (entry.a_type == AT_UID)
            return entry.a_un.a_val;
    }
    return {};
}

// 0 when the process has gone.
pid_t parentOf(pid_t process) {
    constexpr std::string_view name = "PPid:";
    for (const std::string& line : linesOf(folderOf(process) + "/status")) {
        if (line.starts_with(name))
            return stringToInt(line.substr(name.size()));
    }
    return 0;
}

}  // namespace

Result<pid_t> start(const std::vector<std::string>& arguments, const StartOptions& options) {
    auto prepared = prepare(arguments, options);
    const auto child = prepared ? launch(*std::move(prepared)) : Failure{prepared.code()};
    // Only now that it runs, as it would never do so in a session that is halted. And only a child:
    // the number of any other process may be somebody else's by now.
    if (child && options.session)
        joinSession(*child, *options.session);
    return child;
}

Result<pid_t> startDetached(const std::vector<std::string>& arguments,
                            const StartOptions& options) {
    auto prepared = prepare(arguments, options);
    if (prepared)
        prepared->silent = prepared->detached = true;
    return prepared ? launch(*std::move(prepared)) : Failure{prepared.code()};
}

Result<int> waitFor(pid_t child, Wait wait) {
    const Descriptor process = openProcess(child);
    if (!process)
        return Failure{fromErrno(errno)};
    pollfd end{process.get(), POLLIN, 0};
    if (const ErrorCode over =
            waitUntil(wait, [&](auto slice) { return poll(&end, 1, int(slice.count())) > 0; }))
        return Failure{over};
    int status;
    if (reap(child, &status, 0) < 0)
        return Failure{fromErrno(errno)};
    return exitCode(status);
}

Result<Ended> waitForAny(const std::vector<pid_t>& children) {
    std::vector<Descriptor> processes;
    std::vector<pollfd> ends;
    for (const pid_t child : children) {
        processes.push_back(openProcess(child));
        if (!processes.back())
            return Failure{fromErrno(errno)};
        ends.push_back({processes.back().get(), POLLIN, 0});
    }
    while (poll(ends.data(), ends.size(), -1) <= 0) {
    }
    const auto first = std::ranges::find_if(ends, [](const pollfd& end) { return end.revents; });
    const pid_t child = children[first - ends.begin()];
    const auto code = waitFor(child, {});
    return code ? Result<Ended>({child, *code}) : Failure{code.code()};
}

Result<Output> run(const std::vector<std::string>& arguments, const StartOptions& options) {
    auto prepared = prepare(arguments, options);
    if (!prepared)
        return Failure{prepared.code()};
    auto pipe = Pipe::make();
    if (!pipe)
        return Failure{pipe.code()};
    prepared->output = std::move(pipe->writer);
    const auto child = launch(*std::move(prepared));
    if (!child)
        return Failure{child.code()};

    // A program left behind may keep the pipe open for ever, so the end of the child counts, too.
    // What is in the pipe then fits into the buffer.
    const Descriptor process = openProcess(*child);
    fcntl(pipe->reader.get(), F_SETFL, O_NONBLOCK);
    std::array<pollfd, 2> events{{{pipe->reader.get(), POLLIN, 0}, {process.get(), POLLIN, 0}}};
    std::vector<char> buffer(65536);
    std::string text;
    ssize_t size = -1;
    while (size != 0 && !events[1].revents) {
        poll(events.data(), events.size(), -1);
        size = read(pipe->reader.get(), buffer.data(), buffer.size());
        if (size > 0)
            text.append(buffer.data(), size);
    }

    const auto code = waitFor(*child, {});
    if (!code)
        return Failure{code.code()};
    return Output{*code, std::move(text)};
}

ErrorCode kill(pid_t process) {
    if (process <= 0)  // would mean whole groups of processes
        return Error::BadParameter;
    return ::kill(process, SIGKILL) == 0 ? 0 : fromErrno(errno);
}

size_t allowManyDescriptors() {
    constexpr rlim_t enough = 4096;
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    const rlim_t before = limit.rlim_cur;
    limit.rlim_cur = std::max(before, std::min(limit.rlim_max, enough));
    if (limit.rlim_cur == before || setrlimit(RLIMIT_NOFILE, &limit) != 0)
        return before;
    descriptorsAtStart = before;
    return limit.rlim_cur;
}

void endWithParent() {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    // start() leaves a program in our session; whoever adopts orphans is of another.
    if (getsid(getppid()) != getsid(0))
        kill(getpid());
}

std::vector<pid_t> processes() {
    return numbersIn("/proc");
}

std::vector<pid_t> childrenOf(pid_t process) {
    std::vector<pid_t> children = processes();
    std::erase_if(children, [=](pid_t candidate) { return parentOf(candidate) != process; });
    return children;
}

std::vector<pid_t> threadsOf(pid_t process) {
    return numbersIn(folderOf(process) + "/task");
}

std::optional<uid_t> ownerOf(pid_t process) {
    struct stat status;
    return stat(folderOf(process).c_str(), &status) == 0 ? std::optional(status.st_uid)
                                                         : std::nullopt;
}

std::vector<pid_t> processesOf(uid_t user) {
    std::vector<pid_t> his = processes();
    std::erase_if(his, [=](pid_t process) { return ownerOf(process) != user; });
    return his;
}

Result<std::string> programOf(pid_t process) {
    std::error_code error;
    std::string path = fs::read_symlink(folderOf(process) + "/exe", error);
    if (error)
        return Failure{fromErrno(error.value())};
    constexpr std::string_view replaced = " (deleted)";
    if (path.ends_with(replaced))
        path.resize(path.size() - replaced.size());
    return path;
}

bool isStartedByRoot(pid_t process) {
    std::error_code hasEnded;
    // The owner last: who has become 0 in a namespace of his own is never root again.
    return starterOf(process) == 0 &&
           fs::equivalent(folderOf(process) + "/ns/pid", "/proc/self/ns/pid", hasEnded) &&
           ownerOf(process) == 0;
}

}  // namespace host
