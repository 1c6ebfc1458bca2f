// harlen-services
//
// It runs the services of this host root, until it is asked to end by SIGTERM, or registers and
// controls them.

#include <malloc.h>
#include <unistd.h>

#include <boost/algorithm/string/replace.hpp>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <map>
#include <system_error>
#include <thread>

#include "host/memory.h"
#include "host/root.h"
#include "host/service/console_watch.h"
#include "host/service/record.h"
#include "host/service/supervisor.h"

namespace {

using namespace std::chrono_literals;
using namespace host;
using Arguments = std::vector<std::string>;

constexpr auto usage =
    "harlen-services                                    runs all services, until SIGTERM\n"
    "harlen-services run NAME                           the same, unless NAME isn't registered\n"
    "harlen-services install NAME PROGRAM ARGUMENT...   registers one, to run from the next start\n"
    "harlen-services start NAME\n"
    "harlen-services stop NAME\n"
    "harlen-services status NAME\n"
    "harlen-services uninstall NAME                     stops it, too\n";

int tell(ErrorCode error) {
    if (error)
        std::cerr << "harlen-services: "
                  << (error == Error::NoSupervisor
                          ? "Nobody runs the services. Start this program without arguments."
                          : errorText(error))
                  << "\n";
    return error ? 1 : 0;
}

void answerAll(Supervisor& supervisor, PipeListener& listener) {
    while (true) {
        auto client = listener.accept({});
        if (!client) {  // no descriptors left
            std::this_thread::sleep_for(1s);
            continue;
        }
        try {
            std::thread([&supervisor, pipe = *std::move(client)]() mutable {
                supervisor.answer(std::move(pipe));
            }).detach();
        } catch (const std::system_error&) {  // no thread left: the client sees the end
        }
    }
}

// The machine's variables may say PATH=$PATH:/opt/tools/bin, which nobody fills in. What services
// run, upgrades above all, would find no program then, or one in a folder that is named "$PATH". Or
// they have the path of ordinary users, who need nothing from /usr/sbin.
void completePath() {
    const std::string usual = "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin";
    std::string path = fromEnvironment("PATH");
    for (const char* const unfilled : {"${PATH}", "$PATH"})
        boost::replace_all(path, unfilled, usual);
    for (const char* const needed : {":/usr/bin:", ":/usr/sbin:"}) {
        if ((":" + path + ":").find(needed) == path.npos)
            path += (path.empty() ? "" : ":") + usual;
    }
    setenv("PATH", path.c_str(), 1);
}

// Whoever needs the machine's proxies reads them anew. What systemd has taken from there would go
// on to count when they are gone, and it makes "http://proxy" # remark one word.
void forgetProxies() {
    const std::string file = systemPath("/etc/environment");
    for (const char* const name :
         {"http_proxy", "https_proxy", "no_proxy", "HTTP_PROXY", "HTTPS_PROXY", "NO_PROXY"}) {
        if (!variableIn(file, name).empty())
            unsetenv(name);
    }
}

int supervise() {
    completePath();
    forgetProxies();
    mallopt(M_ARENA_MAX, 1);  // many threads that hardly allocate
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGTERM);
    sigaddset(&ends, SIGINT);
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);

    // The machine's services aren't a user's to run, even where he can see them.
    if (machineRoot() != ownRoot())
        return tell(Error::NotAllowed);
    auto listener = PipeListener::open(supervisorPipe, AccessRule::ownerOnly());
    if (!listener) {
        std::cerr << "harlen-services: is another one running?\n";
        return tell(listener.code());
    }

    auto& supervisor = *new Supervisor;
    // Whoever gets an answer can register a service, which isn't to start with these any more.
    supervisor.startAll();
    std::thread(answerAll, std::ref(supervisor), std::ref(*listener)).detach();
    std::thread([&] {
        for (ConsoleWatch console;;)
            supervisor.consoleConnected(console.next());
    }).detach();

    constexpr timespec aMinute = {.tv_sec = 60, .tv_nsec = 0};
    while (sigtimedwait(&ends, nullptr, &aMinute) < 0)
        releaseMemory();
    supervisor.stopAll();
    _exit(0);  // the threads go on until then
}

int install(const std::string& name, const Arguments& command) {
    ServiceSettings settings;
    settings.displayName = name;
    settings.command = command;
    // The supervisor has a working directory of its own.
    std::string& program = settings.command.front();
    if (program.find('/') != program.npos)
        program = std::filesystem::absolute(program).lexically_normal();
    settings.restartDelays = {1s, 5s, 30s};
    settings.resetPeriod = 10min;
    return tell(createService(name, settings));
}

ErrorCode stop(const std::string& name) {
    if (const ErrorCode error = controlService(name, ServiceControl::Stop))
        return error;
    const auto status = waitForStop(name, {60s});
    if (!status)
        return status.code();
    return status->state == ServiceState::Stopped ? Error::None : Error::ServiceSilent;
}

int showStatus(const std::string& name) {
    static const std::map<ServiceState, const char*> names = {
        {ServiceState::Stopped, "stopped"},
        {ServiceState::StartPending, "starting"},
        {ServiceState::StopPending, "stopping"},
        {ServiceState::Running, "running"}};
    const auto status = queryService(name);
    if (!status)
        return tell(status.code());
    std::cout << names.at(status->state);
    if (status->exitCode)
        std::cout << " after a failure with exit code " << status->exitCode;
    std::cout << "\n";
    return 0;
}

int uninstall(const std::string& name) {
    if (const ErrorCode error = deleteService(name))
        return tell(error);
    return stop(name) == Error::ServiceSilent ? tell(Error::ServiceSilent) : 0;
}

// Whoever looks at the machine should see when what it is there for has been lost.
int superviseWith(const std::string& name) {
    if (readRecord(name).code() != Error::ServiceUnknown)
        return supervise();
    std::cerr << "harlen-services: " << name
              << " isn't registered on this machine any more. Install it again.\n";
    return 2;
}

int obey(const std::string& command, const std::string& name, const Arguments& rest) {
    if (command == "install" && !rest.empty())
        return install(name, rest);
    if (command == "run")
        return superviseWith(name);
    if (command == "start")
        return tell(startService(name));
    if (command == "stop")
        return tell(stop(name));
    if (command == "status")
        return showStatus(name);
    if (command == "uninstall")
        return uninstall(name);
    std::cerr << usage;
    return 2;
}

}  // namespace

int main(int count, char** arguments) {
    signal(SIGPIPE, SIG_IGN);
    try {
        if (count == 1)
            return supervise();
        if (count > 2)
            return obey(arguments[1], arguments[2], Arguments(arguments + 3, arguments + count));
        std::cerr << usage;
        return 2;
    } catch (const std::exception& error) {  // a damaged host root
        std::cerr << "harlen-services: " << error.what() << "\n";
        return 1;
    }
}
