#include "platform/shexec.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "host/testing.h"
#include "log/config.h"
#include "platform/environment.h"
#include "platform/impersonator.h"
#include "platform/temp_file.h"

namespace {

// Waits for what a program does that nobody waits for.
bool appears(const CPath& path) {
    for (int i = 0; i < 6000 && !path.exists(); ++i)
        usleep(10000);
    return path.exists();
}

}  // namespace

TEST(Shexec, passesArgumentsLikeOneCommandLine) {
    const auto output = shexec_foreground_argv(
        {"/usr/bin/printf", "[%s]", "a b", "", "say \"x\"", "c:\\d\\", "SEND_FAREWELL=\"\""});
    EXPECT_EQ(output.exitCode, 0);
    EXPECT_EQ(output.text, "[a b][say \"x\"][c:\\d\\][SEND_FAREWELL=]");
}

TEST(Shexec, reportsHowProgramsEnd) {
    EXPECT_EQ(shexec_foreground_argv({"/bin/sh", "-c", "exit 3"}).exitCode, 3);
    EXPECT_EQ(shexec_foreground_argv({"/missing"}).exitCode, -1);
    EXPECT_EQ(shexec_background_argv({"/missing"}), 0);
    EXPECT_EQ(shexec_background_argv({}), 0);
    const tavlo::Capture log(tavlo::Category::UTIL, tavlo::Level::ERROR);
    EXPECT_FALSE(shexec_background_detached_argv({"/missing", "--start-info", "secret"}));
    EXPECT_TRUE(log.contains("error starting '/missing' -- "));
    EXPECT_FALSE(log.contains("secret"));

    const int process = shexec_background_argv({"/bin/sleep", "60"});
    ASSERT_GT(process, 0);
    const auto running = listProcesses();
    const auto children = listChildProcesses(getpid());
    EXPECT_NE(std::find(running.begin(), running.end(), process), running.end());
    EXPECT_NE(std::find(children.begin(), children.end(), process), children.end());
    EXPECT_EQ(listProcessThreads(process), std::vector{process});
    EXPECT_TRUE(getProcessImagePath(process).ends_with("/sleep"));
    EXPECT_EQ(shexec_bg_wait(process, 10), std::nullopt);
    host::kill(process);
    EXPECT_EQ(shexec_bg_wait(process, -1), 128 + SIGKILL);
    EXPECT_EQ(getProcessImagePath(process), "");
}

TEST(Shexec, startsOnlyWhatIsAuthentic) {
    const host::TestHost machine;
    const CPath refused = machine.path() + "refused", accepted = machine.path() + "accepted";
    const auto start = [](const CPath& file, host::ErrorCode error) {
        return shexec_background_detached_with_authentication({"/usr/bin/touch", file.path()},
                                                              [=](int) { return error; });
    };
    EXPECT_FALSE(start(refused, host::Error::NotSigned));
    EXPECT_TRUE(start(accepted, host::Error::None));
    EXPECT_TRUE(appears(accepted));
    EXPECT_FALSE(refused.exists());
}

TEST(Impersonator, actsAsTheUserAtTheMachine) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act for others";
    host::TestHost machine;
    std::filesystem::permissions(machine.path(), std::filesystem::perms(0755));
    machine.set({{"consoleSession", 2}, {"sessions", {{{"id", 2}, {"user", "nobody"}}}}});
    const auto ownerOf = [](const CPath& path) {
        struct stat status = {};
        stat(path.path().c_str(), &status);
        return status.st_uid;
    };
    const auto userOfProgram = [] { return shexec_foreground_argv({"id", "-un"}).text; };
    EXPECT_FALSE(Impersonator::isProcessUser());

    Impersonator asUser;
    {
        const Impersonator again;
    }
    const TempFileMaker file("x", CEnvironment::GetWritableProbeDir(false));
    ASSERT_TRUE(file.isOpen());
    EXPECT_EQ(ownerOf(file), host::userFromId("S-1-22-1-65534")->uid);
    EXPECT_EQ(userOfProgram(), "nobody\n");
    EXPECT_FALSE(Impersonator::isProcessUser());
    EXPECT_EQ(CEnvironmentUser::GetCurrentProcessUserId(), host::userId(0));

    asUser.release();
    EXPECT_EQ(userOfProgram(), "root\n");
    machine.set({{"sessions", nullptr}, {"consoleSession", nullptr}});
    const Impersonator ofNobody;
    EXPECT_EQ(userOfProgram(), "root\n") << "without a user it goes on as it is";
}
