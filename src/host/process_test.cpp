#include "host/process.h"
#include "host/clock.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "host/session.h"
#include "host/test_process.h"
#include "host/testing.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using host::Error;
using testing::Contains;

namespace {

class Process : public testing::Test {
protected:
    std::string write(const std::string& name, std::string_view content) {
        const std::string path = m_machine.path() + name;
        std::ofstream(path) << content;
        chmod(path.c_str(), 0755);
        return path;
    }

    std::string outputOf(const std::vector<std::string>& arguments,
                         const host::StartOptions& options = {}) {
        const auto output = host::run(arguments, options);
        return output ? output->text : "error " + std::to_string(output.code());
    }

    host::TestHost m_machine;
};

TEST_F(Process, receivesItsArgumentsAsTheyAre) {
    const std::vector<std::string> awkward = {
        "",      "two words", " \t\n", "\"quoted\"", "back\\slash\\", "\\\"", "$HOME `id` *",
        "-x=\"", "'",         "%s",    "naïve"};
    std::vector<std::string> arguments = {"printf", "[%s]"};
    std::string expected;
    for (const std::string& argument : awkward) {
        arguments.push_back(argument);
        expected += "[" + argument + "]";
    }
    EXPECT_EQ(outputOf(arguments), expected);
}

TEST_F(Process, exitCode) {
    const struct {
        std::string script;
        int code;
    } cases[] = {{"exit 0", 0}, {"exit 7", 7}, {"exit 255", 255}, {"kill -KILL $$", 137}};
    for (const auto& [script, code] : cases) {
        const auto output = host::run({"sh", "-c", script});
        ASSERT_TRUE(output);
        EXPECT_EQ(output->exitCode, code) << script;
    }
}

TEST_F(Process, failureToStart) {
    const std::string text = write("text", "neither a program nor a script");
    const std::string orphan = write("orphan", "#!/no/such/interpreter\n");
    const struct {
        std::vector<std::string> arguments;
        host::ErrorCode code;
    } cases[] = {
        {{"no-such-program"}, Error::NotFound},
        {{"/no/such/program"}, Error::NotFound},
        {{orphan}, Error::NotFound},
        {{"/etc/passwd"}, Error::NotAllowed},
        {{"/tmp"}, Error::NotAllowed},
        {{text}, Error::NotAProgram},
        {{}, Error::BadParameter},
        {{"echo", std::string("a\0b", 3)}, Error::BadParameter},
    };
    for (const auto& [arguments, code] : cases) {
        EXPECT_EQ(host::start(arguments).code(), code) << testing::PrintToString(arguments);
        EXPECT_EQ(host::startDetached(arguments).code(), code) << testing::PrintToString(arguments);
    }
    EXPECT_TRUE(host::childrenOf(getpid()).empty());

    m_machine.set({{"fail", {{"process.start", 1260}}}});
    EXPECT_EQ(host::start({"true"}).code(), Error::ForbiddenByPolicy);
}

TEST_F(Process, startsCleanWhateverOtherThreadsOpen) {
    std::atomic<bool> stop = false;
    std::vector<std::thread> openers;
    for (int i = 0; i < 4; ++i) {
        openers.emplace_back([&] {
            while (!stop) {
                int files[16];
                for (int& file : files)
                    file = open("/dev/null", O_RDONLY);
                for (const int file : files)
                    close(file);
            }
        });
    }
    std::vector<std::thread> starters;
    for (int i = 0; i < 4; ++i) {
        starters.emplace_back([&] {
            for (int round = 0; round < 5; ++round) {
                // 3 is the folder that the shell reads.
                EXPECT_EQ(
                    outputOf({"sh", "-c", "echo /proc/self/fd/*; grep SigIgn /proc/$$/status"}),
                    "/proc/self/fd/0 /proc/self/fd/1 /proc/self/fd/2 /proc/self/fd/3\n"
                    "SigIgn:\t0000000000000000\n");
            }
        });
    }
    for (std::thread& starter : starters)
        starter.join();
    stop = true;
    for (std::thread& opener : openers)
        opener.join();
}

TEST_F(Process, outputIsWholeAndEndsWithTheProgram) {
    EXPECT_EQ(outputOf({"head", "-c", "1000000", "/dev/zero"}), std::string(1000000, '\0'));

    // The sleeper keeps the pipe open.
    const std::string sleeper = outputOf({"sh", "-c", "sleep 1000 & echo $!"});
    EXPECT_EQ(host::kill(std::stoi(sleeper)), 0u);
}

TEST_F(Process, waitEndsByLimitFlagOrKill) {
    const auto child = host::start({"sleep", "1000"});
    ASSERT_TRUE(child);
    EXPECT_EQ(host::waitFor(*child, {0ms}).code(), Error::TimedOut);

    std::atomic<bool> waited = false;
    std::thread clock([&] {
        while (!waited) {
            host::shiftClocks(0s, 2h);
            std::this_thread::sleep_for(10ms);
        }
    });
    EXPECT_EQ(host::waitFor(*child, {1h}).code(), Error::TimedOut);
    waited = true;
    clock.join();

    host::AbortFlag abort = false;
    std::chrono::steady_clock::time_point aborted;
    std::thread aborter([&] {
        std::this_thread::sleep_for(20ms);
        aborted = std::chrono::steady_clock::now();
        abort = true;
    });
    EXPECT_EQ(host::waitFor(*child, {.abort = &abort}).code(), Error::Cancelled);
    const auto ended = std::chrono::steady_clock::now();
    aborter.join();
    EXPECT_LT(ended - aborted, 2s);  // 250 ms on an idle machine

    EXPECT_EQ(host::kill(*child), 0u);
    const auto code = host::waitFor(*child, {});
    ASSERT_TRUE(code);
    EXPECT_EQ(*code, 137);
    for (const pid_t group : {0, -1})
        EXPECT_EQ(host::kill(group), Error::BadParameter);
}

TEST_F(Process, detachedIsNobodysChild) {
    const auto process = host::startDetached({"sleep", "1000"});
    ASSERT_TRUE(process);
    EXPECT_THAT(host::processes(), Contains(*process));
    EXPECT_TRUE(host::childrenOf(getpid()).empty());
    EXPECT_NE(getsid(*process), getsid(0));
    EXPECT_EQ(fs::read_symlink("/proc/" + std::to_string(*process) + "/fd/1"), "/dev/null");
    EXPECT_EQ(host::kill(*process), 0u);
}

TEST_F(Process, inItsOwnGroupLeadsThoseThatItStarts) {
    const auto output = host::run({"sh", "-c", "kill -- -$$; exit 7"}, {.inOwnGroup = true});
    ASSERT_TRUE(output);
    EXPECT_EQ(output->exitCode, 128 + SIGTERM);
}

TEST_F(Process, helperEndsWithAParentThatIsKilled) {
    int pipeOfBoth[2];
    ASSERT_EQ(pipe(pipeOfBoth), 0);
    host::TestProcess parent([](const auto& parentIsReady) {
        const host::TestProcess helper([](const auto& helperIsReady) {
            host::endWithParent();
            helperIsReady();
            pause();
        });
        parentIsReady();
        pause();
    });
    close(pipeOfBoth[1]);
    parent.kill();
    pollfd end{pipeOfBoth[0], POLLIN, 0};
    EXPECT_EQ(poll(&end, 1, 60'000), 1);
    close(pipeOfBoth[0]);
}

TEST_F(Process, checkedFileIsTheOneThatRuns) {
    const std::string program = m_machine.path() + "program";
    const auto exchange = [&](int) {
        fs::remove(program);
        write("program", "#!/bin/sh\necho exchanged\n");
        return host::Error::None;
    };
    host::StartOptions options;
    options.check = exchange;
    fs::copy_file("/bin/echo", program);
    EXPECT_EQ(outputOf({program, "checked"}, options), "checked\n");
    write("program", "#!/bin/sh\necho checked $1\n");
    EXPECT_EQ(outputOf({program, "script"}, options), "checked script\n");

    options.check = [](int) { return Error::NotSigned; };
    EXPECT_EQ(host::start({program}, options).code(), Error::NotSigned);
}

TEST_F(Process, programOfAReplacedFile) {
    const std::string program = m_machine.path() + "program";
    fs::copy_file("/bin/sleep", program);
    const auto child = host::start({program, "1000"});
    ASSERT_TRUE(child);
    fs::remove(program);
    const auto running = host::programOf(*child);
    ASSERT_TRUE(running);
    EXPECT_EQ(*running, program);
    EXPECT_THAT(host::childrenOf(getpid()), testing::ElementsAre(*child));
    host::kill(*child);
    EXPECT_TRUE(host::waitFor(*child, {}));
    EXPECT_EQ(host::programOf(*child).code(), Error::NotFound);
}

TEST_F(Process, hasMoreDescriptorsThanThoseItStarts) {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = 200;
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_EQ(host::allowManyDescriptors(), std::min<rlim_t>(limit.rlim_max, 4096));
    EXPECT_EQ(outputOf({"sh", "-c", "ulimit -n"}), "200\n");
}

TEST_F(Process, sessionGivesUserAndEnvironment) {
    m_machine.set({{"sessions", {{{"id", 2}, {"environment", {{"DISPLAY", ":7"}}}}}}});
    setenv("OWN", "mine", 1);
    setenv("DISPLAY", "mine", 1);
    host::Session session{2, "", std::nullopt};
    host::StartOptions options;
    options.session = &session;
    EXPECT_EQ(host::start({"id"}, options).code(), Error::NobodyLoggedOn);

    session.user = host::userOf(geteuid());
    const std::vector<std::string> script = {"sh", "-c", "echo $OWN $DISPLAY $USER"};
    EXPECT_EQ(outputOf(script, options), "mine :7 " + session.user->name + "\n");
    options.inheritEnvironment = false;
    EXPECT_EQ(outputOf(script, options), ":7 " + session.user->name + "\n");

    constexpr uid_t nobody = 65534;
    session.user = host::userOf(geteuid() == 0 ? nobody : 0);
    if (geteuid() != 0) {
        EXPECT_EQ(host::start({"id"}, options).code(), Error::PrivilegeMissing);
        return;
    }
    // No right of root's may be left: not as saved id, nor as group.
    EXPECT_EQ(outputOf({"grep", "-E", "^(Uid|Gid|Groups):", "/proc/self/status"}, options),
              "Uid:\t65534\t65534\t65534\t65534\n"
              "Gid:\t65534\t65534\t65534\t65534\n"
              "Groups:\t65534 \n");
    EXPECT_EQ(outputOf({"sh", "-c", "cd $HARLEN_HOST_ROOT/user/65534 && touch x && ls"}, options),
              "x\n");
    EXPECT_EQ(outputOf({"readlink", "/proc/self/fd/2"}, options), "/dev/null\n");

    // As many processes as his others may have.
    session.user = host::userOf(34567);
    const auto his = host::start({"prlimit", "--nproc=5000", "sleep", "1000"}, options);
    const auto modest = host::start({"prlimit", "--nproc=0", "sleep", "1000"}, options);
    for (const pid_t process : {*his, *modest})
        host::waitForProgram(process, "sleep");
    EXPECT_EQ(outputOf({"prlimit", "--nproc", "--output=HARD", "--raw", "--noheadings"}, options),
              "5000\n");
    for (const pid_t process : {*his, *modest}) {
        host::kill(process);
        EXPECT_TRUE(host::waitFor(process, {}));
        EXPECT_EQ(outputOf({"id", "-u"}, options), "34567\n");
    }
}

TEST_F(Process, joinsTheSessionThatItIsFor) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root starts programs for others";
    const std::string members =
        "/sys/fs/cgroup/user.slice/user-65534.slice/session-c2.scope/cgroup.procs";
    const host::Session session{0x40000002, "", host::userOf(65534)};
    m_machine.set({{"sessions", {{{"id", session.id}, {"user", "nobody"}}}}});
    m_machine.system(members, "");
    const auto joined = [&] { return host::contentOf(m_machine.path() + "system" + members); };

    // A halted session would keep whoever waits for this.
    EXPECT_TRUE(host::run({"true"}, {.session = &session}));
    EXPECT_EQ(joined(), "");
    const auto program = host::start({"true"}, {.session = &session});
    ASSERT_TRUE(program);
    EXPECT_EQ(joined(), std::to_string(*program));
}

TEST_F(Process, hasTheAccountOfItsUser) {
    const host::User user = host::processUser();
    for (const char* name : {"HOME", "SHELL"})
        unsetenv(name);
    setenv("USER", "mine", 1);
    EXPECT_EQ(outputOf({"sh", "-c", "echo $HOME $USER $SHELL"}),
              user.home + " mine " + user.shell + "\n");
}

TEST_F(Process, waitForAnyGivesTheFirstToEnd) {
    const pid_t slow = *host::start({"sleep", "1000"}),
                quick = *host::start({"sh", "-c", "exit 3"});
    const auto ended = host::waitForAny({slow, quick});
    ASSERT_TRUE(ended);
    EXPECT_EQ(ended->child, quick);
    EXPECT_EQ(ended->exitCode, 3);
    host::kill(slow);
    EXPECT_EQ(host::waitForAny({slow})->exitCode, 137);
}

}  // namespace
