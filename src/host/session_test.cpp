#include "host/session.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <tuple>

#include "host/process.h"
#include "host/testing.h"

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
        if (m_isThere)
            umount("/run");
    }

    bool isThere() const { return m_isThere; }
    void write(const std::string& file, const std::string& facts) const {
        const std::filesystem::path path = "/run/systemd/" + file;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << facts;
    }

private:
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

    logins.write("seats/seat0", "ACTIVE=3\nACTIVE_UID=0\n");
    EXPECT_EQ(host::consoleUser()->id, 3u);
    logins.write("seats/seat0", "ACTIVE=9\nACTIVE_UID=0\n");
    EXPECT_EQ(host::consoleSession(), 0xFFFFFFFF) << "text";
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

TEST(Session, environmentComesFromItsProgramsWithADisplay) {
    host::TestHost machine;
    const auto start = [](const char* session, const char* display, const char* more) {
        const auto program = host::start(
            {"env", "-i", session, std::string("DISPLAY=") + display, more, "/bin/sleep", "1000"});
        EXPECT_TRUE(program);
        while (!host::programOf(*program)->ends_with("/sleep"))
            usleep(1000);
        return *program;
    };
    const pid_t programs[] = {start("OTHER=1", ":97", "XDG_CONFIG_DIRS=/unnamed"),
                              start("XDG_SESSION_ID=c98", ":98", "XDG_CONFIG_DIRS=/other"),
                              start("XDG_SESSION_ID=c99", ":99", "SECRET=1"),
                              start("XDG_SESSION_ID=c99", ":100", "KDE_SESSION_VERSION=4"),
                              start("XDG_SESSION_ID=c99", ":99", "KDE_SESSION_VERSION=5")};
    auto environment = host::environmentOf({0x40000000 + 99, "", host::userOf(geteuid())});
    EXPECT_EQ(environment["DISPLAY"], ":99");
    EXPECT_EQ(environment["KDE_SESSION_VERSION"], "5");
    EXPECT_FALSE(environment.contains("XDG_CONFIG_DIRS") || environment.contains("SECRET"));
    for (const pid_t process : programs) {
        host::kill(process);
        EXPECT_TRUE(host::waitFor(process, {}));
    }
}

TEST(Session, ownSession) {
    setenv("XDG_SESSION_ID", "c7", 1);
    EXPECT_EQ(host::ownSession(), 0x40000007u);
    setenv("XDG_SESSION_ID", "5", 1);
    EXPECT_EQ(host::ownSession(), 5u);
}

}  // namespace
