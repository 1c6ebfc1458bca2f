#include "host/session.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "host/process.h"
#include "host/testing.h"

using host::Error;

namespace {

// The login manager of a test: prints the two answers.
void installLoginManager(const host::TestHost& machine, const std::string& list,
                         const std::string& details) {
    const std::string program = machine.path() + "loginctl";
    std::ofstream(program) << "#!/bin/sh\nif [ $1 = list-sessions ]; then cat <<END\n"
                           << list << "END\nelse cat <<END\n"
                           << details << "END\nfi\n";
    chmod(program.c_str(), 0755);
    setenv("PATH", (machine.path() + ":/usr/bin:/bin").c_str(), 1);
}

TEST(Session, loginManagerKnowsThoseWithADesktop) {
    host::TestHost machine;
    installLoginManager(machine, " 3 1000 alice seat0 tty2\nc7 0 root seat0\n 9 0 root\n",
                        "Id=3\nUser=0\nRemote=no\nType=wayland\nClass=user\nActive=no\n"
                        "Seat=seat0\nState=online\nIdleHint=yes\nLockedHint=yes\n"
                        "\n"
                        "Id=c7\nUser=0\nRemote=no\nType=x11\nClass=greeter\nActive=yes\n"
                        "Seat=seat0\nState=active\nIdleHint=no\nLockedHint=no\n"
                        "\n"
                        "Id=9\nUser=0\nRemote=yes\nType=tty\nClass=user\nActive=yes\n"
                        "Seat=\nState=active\nIdleHint=no\nLockedHint=no\n");
    const auto all = host::sessions();
    ASSERT_TRUE(all);
    ASSERT_EQ(all->size(), 3u);
    const host::Session& services = (*all)[0];
    const host::Session& locked = (*all)[1];
    const host::Session& greeter = (*all)[2];
    EXPECT_EQ(services.id, 0u);
    EXPECT_EQ(services.station, "Services");
    EXPECT_EQ(locked.id, 3u);
    EXPECT_EQ(locked.station, "");
    ASSERT_TRUE(locked.user);
    EXPECT_EQ(locked.user->name, "root");
    EXPECT_TRUE(locked.idle && locked.locked && !locked.greeter && !locked.remote);
    EXPECT_EQ(greeter.id, 0x40000007u);
    EXPECT_EQ(greeter.station, "Console");
    EXPECT_TRUE(greeter.greeter && !greeter.user);
    EXPECT_EQ(host::consoleSession(), 0x40000007u);
    EXPECT_EQ(host::consoleUser().code(), Error::NobodyLoggedOn);
}

TEST(Session, loginManagerIsAskedForTheConsoleWhenThatMayHaveChanged) {
    host::TestHost machine;
    const auto showAtConsole = [&](const std::string& id) {
        installLoginManager(machine, id + " 0 root seat0\n",
                            "Id=" + id + "\nUser=0\nType=x11\nActive=yes\nSeat=seat0\n");
    };
    machine.system("/run/systemd/seats/seat0", "");
    machine.system("/run/systemd/sessions/3", "");
    showAtConsole("3");
    EXPECT_EQ(host::consoleSession(), 3u);
    showAtConsole("4");
    EXPECT_EQ(host::consoleSession(), 3u) << "nothing was written";
    machine.system("/run/systemd/sessions/4", "");
    EXPECT_EQ(host::consoleSession(), 4u);

    installLoginManager(machine, "", "");
    machine.system("/run/systemd/sessions/5", "");
    EXPECT_EQ(host::consoleSession(), 0xFFFFFFFF);
    showAtConsole("5");
    EXPECT_EQ(host::consoleSession(), 0xFFFFFFFF) << "nobody is there, which is an answer, too";
    machine.set({{"consoleSession", 5}});
    EXPECT_EQ(host::consoleSession(), 5u);
}

TEST(Session, withoutALoginManagerThereIsOnlyTheServices) {
    host::TestHost machine;
    installLoginManager(machine, "", "");
    EXPECT_EQ(host::sessions()->size(), 1u);
    EXPECT_EQ(host::consoleSession(), 0xFFFFFFFFu);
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
    EXPECT_THROW(host::sessions(), std::runtime_error);
}

TEST(Session, environmentComesFromAProgramWithADisplay) {
    host::TestHost machine;
    installLoginManager(machine, "", "");
    const auto start = [](const char* session, const char* display) {
        const auto program = host::start({"env", "-i", session, std::string("DISPLAY=") + display,
                                          "SECRET=1", "/bin/sleep", "1000"});
        EXPECT_TRUE(program);
        while (!host::programOf(*program)->ends_with("/sleep"))
            usleep(1000);
        return *program;
    };
    const pid_t programs[] = {start("OTHER=1", ":97"), start("XDG_SESSION_ID=c98", ":98"),
                              start("XDG_SESSION_ID=c99", ":99")};
    auto environment = host::environmentOf({0x40000000 + 99, "", host::userOf(geteuid())});
    EXPECT_EQ(environment["DISPLAY"], ":99");
    EXPECT_FALSE(environment.contains("SECRET"));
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

    host::TestHost machine;
    machine.system("/run/systemd/users/" + std::to_string(geteuid()), "");
    installLoginManager(machine, "", "c8\n");
    unsetenv("XDG_SESSION_ID");
    EXPECT_EQ(host::ownSession(), 0x40000008u);
    installLoginManager(machine, "", "c9\n");
    EXPECT_EQ(host::ownSession(), 0x40000008u) << "asked once";
}

}  // namespace
