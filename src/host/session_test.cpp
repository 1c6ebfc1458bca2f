#include "host/session.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <tuple>

#include "host/process.h"
#include "host/test_display.h"
#include "host/test_process.h"
#include "host/testing.h"
#include "host/x_display.h"
#include "text/strings.h"

using host::Error;

namespace {

// What the login manager of a real machine has written down, for this process alone.
class LoginManager {
public:
    explicit LoginManager(const host::TestHost& machine) {
        // A pretended system has none.
        std::filesystem::remove(machine.path() + "system");
        m_isThere = unshare(CLONE_NEWNS) == 0 &&
                    mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                    mount("none", "/run", "tmpfs", 0, nullptr) == 0;
    }
    ~LoginManager() {
        umount2(ownGroup, MNT_DETACH);
        if (m_isThere)
            umount("/run");
    }

    bool isThere() const { return m_isThere; }
    void write(const std::string& file, const std::string& facts) const {
        const std::filesystem::path path = "/run/systemd/" + file;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << facts;
    }
    // This process belongs to that session from now on.
    void enter(const std::string& session) const {
        const std::string group = ":/user.slice/user-0.slice/session-" + session + ".scope\n";
        std::ofstream("/run/group") << "1:name=systemd" + group + "0:" + group;
        EXPECT_EQ(mount("/run/group", ownGroup, nullptr, MS_BIND, nullptr), 0);
    }

private:
    static constexpr auto ownGroup = "/proc/self/cgroup";

    bool m_isThere;
};

TEST(Session, loginManagerKnowsThoseWithADesktop) {
    host::TestHost machine;
    const LoginManager logins(machine);
    if (!logins.isThere())
        GTEST_SKIP() << "needs the right to mount";
    EXPECT_EQ(host::sessions()->size(), 1u);
    EXPECT_EQ(host::consoleSession(), 0xFFFFFFFF);

    logins.write("sessions/3", "UID=0\nSTATE=online\nTYPE=wayland\nCLASS=user\nREMOTE=1\n");
    logins.write("sessions/c7", "UID=1\nSTATE=active\nTYPE=x11\nCLASS=greeter\nREMOTE=0\n");
    logins.write("sessions/8", "UID=0\nSTATE=closing\nTYPE=x11\nCLASS=user\nREMOTE=0\n");
    logins.write("sessions/9", "UID=0\nSTATE=active\nTYPE=tty\nCLASS=user\nREMOTE=1\n");
    logins.write("seats/seat0", "ACTIVE=c7\nACTIVE_UID=1\n");
    auto all = *host::sessions();
    std::ranges::sort(all, {}, &host::Session::id);
    ASSERT_EQ(all.size(), 3u);
    const auto& [services, locked, greeter] = std::tie(all[0], all[1], all[2]);
    EXPECT_EQ(services.id, 0u);
    EXPECT_EQ(services.station, "Services");
    EXPECT_EQ(locked.id, 3u);
    EXPECT_EQ(locked.station, "");
    ASSERT_TRUE(locked.user);
    EXPECT_EQ(locked.user->name, "root");
    EXPECT_TRUE(locked.remote && !locked.greeter);
    EXPECT_EQ(greeter.id, 0x40000007u);
    EXPECT_EQ(greeter.station, "Console");
    ASSERT_TRUE(greeter.greeter);
    EXPECT_EQ(greeter.greeter->uid, 1u);
    EXPECT_FALSE(greeter.user);
    EXPECT_EQ(host::consoleSession(), 0x40000007u);
    EXPECT_EQ(host::consoleUser().code(), Error::NobodyLoggedOn);
    EXPECT_FALSE(host::presentUser());

    const std::string hidden = "STATE=online\nTYPE=x11\nCLASS=user\nREMOTE=0\n";
    for (const char* const id : {"4", "5", "6"})
        logins.write(std::string("sessions/") + id, "UID=0\n" + hidden);
    const std::string seated = "SESSIONS=c7 5 4\n";
    logins.write("seats/seat0", seated + "ACTIVE=c7\nACTIVE_UID=1\n");
    EXPECT_EQ(host::consoleUser().code(), Error::NobodyLoggedOn);
    EXPECT_EQ(host::presentUser()->id, 5u);

    logins.write("seats/seat0", seated + "ACTIVE=3\nACTIVE_UID=0\n");
    EXPECT_EQ(host::consoleUser()->id, 3u);
    EXPECT_EQ(host::presentUser()->id, 3u);
    logins.write("seats/seat0", seated + "ACTIVE=9\nACTIVE_UID=0\n");
    EXPECT_EQ(host::consoleSession(), 0xFFFFFFFF) << "text";
    EXPECT_EQ(host::presentUser()->id, 5u);
}

TEST(Session, machineFactsReplaceTheRealOnes) {
    host::TestHost machine;
    machine.set(
        {{"consoleSession", 2},
         {"sessions",
          {{{"id", 1}}, {{"id", 2}, {"user", "nobody"}, {"environment", {{"DISPLAY", ":1"}}}}}}});
    const auto console = host::consoleUser();
    ASSERT_TRUE(console) << console.code();
    EXPECT_EQ(console->id, 2u);
    EXPECT_EQ(console->user->uid, 65534u);
    auto environment = host::environmentOf(*console);
    EXPECT_EQ(environment["DISPLAY"], ":1");
    EXPECT_EQ(environment["USER"], "nobody");
    EXPECT_EQ(environment["XDG_SESSION_ID"], "2");
    EXPECT_EQ(environment["HARLEN_HOST_ROOT"], machine.path());

    machine.set({{"fail", {{"session.user", 5}}}});
    EXPECT_EQ(host::consoleUser().code(), Error::NotAllowed);
    machine.set({{"fail", nullptr}, {"sessions", {{{"id", "two"}}}}});
    EXPECT_THROW(std::ignore = host::sessions(), std::runtime_error);
}

// One that does nothing but know its desktop.
class Program {
public:
    Program(const std::string& session, const std::string& display, const std::string& more,
            uid_t user = geteuid())
        : m_process(*host::start({"setpriv", "--reuid=" + std::to_string(user), "env", "-i",
                                  session, "DISPLAY=" + display, more, "/bin/sleep", "1000"})) {
        host::waitForProgram(m_process, "sleep");
    }
    ~Program() {
        host::kill(m_process);
        EXPECT_TRUE(host::waitFor(m_process, {}));
    }

    pid_t id() const { return m_process; }

private:
    const pid_t m_process;
};

TEST(Session, usersStartDesktopsInOtherLogins) {
    host::TestHost machine;
    const LoginManager logins(machine);
    if (!logins.isThere())
        GTEST_SKIP() << "needs the right to mount";
    std::optional<host::TestDisplay> display;
    display.emplace();
    const std::string name = host::TestDisplay::name();
    logins.enter("9");
    logins.write("users/0", "NAME=root\nSTATE=closing\n");
    logins.write("sessions/9", "UID=0\nSTATE=closing\nTYPE=tty\nCLASS=user\nREMOTE=1\n");
    const Program test("XDG_SESSION_ID=9", name, "OTHER=1");
    EXPECT_TRUE(host::startedDesktops().empty()) << "nobody sees this display";

    const Program starter("XDG_CURRENT_DESKTOP=none", name, "DBUS_SESSION_BUS_ADDRESS=login's");
    const Program panel("SESSION_MANAGER=here", name + ".0", "DBUS_SESSION_BUS_ADDRESS=desktop's");
    const auto started = host::startedDesktops();
    ASSERT_EQ(started.size(), 1u);
    EXPECT_EQ(started[0].id, 9u);
    EXPECT_EQ(started[0].user->name, "root");
    EXPECT_EQ(host::environmentOf(started[0])["DBUS_SESSION_BUS_ADDRESS"], "desktop's");
    EXPECT_EQ(host::sessions()->size(), 1u);

    logins.write("sessions/9", "UID=0\nSTATE=active\nTYPE=x11\nCLASS=user\nREMOTE=0\n");
    EXPECT_TRUE(host::startedDesktops().empty()) << "the session's own";
    EXPECT_EQ(host::environmentOf(host::sessions()->back())["DISPLAY"], name);

    // Somebody whom root has become in his login has a display there, too.
    display.emplace(2);
    EXPECT_NE(host::environmentOf(host::sessions()->back())["DISPLAY"], name);
    logins.write("sessions/9", "UID=0\nSTATE=active\nTYPE=tty\nCLASS=user\nREMOTE=1\n");
    EXPECT_TRUE(host::startedDesktops().empty());
}

TEST(Session, environmentComesFromItsProgramsWithADisplay) {
    host::TestHost machine;
    const uid_t user = geteuid() ? geteuid() : 1;
    const Program programs[] = {{"OTHER=1", ":97", "XDG_CONFIG_DIRS=/unnamed", user},
                                {"XDG_SESSION_ID=c98", ":98", "XDG_CONFIG_DIRS=/other", user},
                                {"XDG_SESSION_ID=c99", ":99", "SECRET=1", user},
                                {"XDG_SESSION_ID=c99", ":100", "KDE_SESSION_VERSION=4", user},
                                {"XDG_SESSION_ID=c99", ":99", "KDE_SESSION_VERSION=5", user}};
    if (!host::programOf(programs[0].id()))
        GTEST_SKIP() << "needs the right to trace processes";
    auto environment = host::environmentOf({0x40000000 + 99, "", host::userOf(user)});
    EXPECT_EQ(environment["DISPLAY"], ":99");
    EXPECT_EQ(environment["KDE_SESSION_VERSION"], "5");
    EXPECT_FALSE(environment.contains("XDG_CONFIG_DIRS") || environment.contains("SECRET"));
}

// A program can be root's, and its variables somebody else's.
TEST(Session, rootBelievesOnlyProgramsThatHeHasStarted) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    host::TestHost machine;
    const host::TestDisplay display;
    const std::string program = machine.path() + "passwd";
    std::filesystem::copy("/bin/sleep", program);
    std::filesystem::permissions(program, std::filesystem::perms(04755));
    const auto running = [&] {
        std::vector<pid_t> processes = host::processesOf(0);
        std::erase_if(processes, [&](pid_t process) {
            const auto path = host::programOf(process);
            return !path || *path != program;
        });
        return processes;
    };

    // The first counts.
    std::vector<pid_t> started;
    for (const std::string how :
         {"setpriv --reuid=1", "unshare --pid --fork", "setpriv --reuid=0"}) {
        std::vector<std::string> command = splitAny(how, " ");
        command.insert(command.end(),
                       {"env", "-i", "XDG_SESSION_ID=c99", "DISPLAY=" + host::TestDisplay::name(),
                        "XDG_CONFIG_DIRS=" + how, program, "1000"});
        started.push_back(*host::start(command));
        for (int i = 0; i < 1000 && running().size() < started.size(); ++i)
            usleep(5000);
    }
    const std::vector<pid_t> programs = running();
    auto environment = host::environmentOf({0x40000000 + 99, "", host::userOf(0)});
    std::ranges::for_each(started, host::kill);  // `unshare` first, or it complains
    std::ranges::for_each(programs, host::kill);
    for (const pid_t process : started)
        EXPECT_TRUE(host::waitFor(process, {}));
    if (programs.size() < started.size())
        GTEST_SKIP()
            << "needs set-user-id programs, and the rights to trace and separate processes";
    EXPECT_EQ(environment["XDG_CONFIG_DIRS"], "setpriv --reuid=0");
}

TEST(Session, rootHasADisplayWhoseServerTakesFewQuestions) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    host::TestHost machine;
    const host::TestDisplay xwayland(0, 2);
    const std::string name = host::TestDisplay::name();
    const Program programs[] = {{"XDG_SESSION_ID=c99", name, "OTHER=1"},
                                {"XDG_SESSION_ID=c99", name + ".0", "OTHER=2"}};
    const auto display = host::displayOf({0x40000000 + 99, "", host::userOf(0)});
    EXPECT_TRUE(display) << display.code();
}

TEST(Session, ownSession) {
    setenv("XDG_SESSION_ID", "c7", 1);
    EXPECT_EQ(host::ownSession(), 0x40000007u);
    setenv("XDG_SESSION_ID", "5", 1);
    EXPECT_EQ(host::ownSession(), 5u);
}

}  // namespace
