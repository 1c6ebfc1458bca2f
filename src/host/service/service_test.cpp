/*
 * Tests services with the real harlen-services as a child process and this very program as the
 * service. Started with "--service", main runs serve, which appends what it hears to a file in the
 * host root, and the tests read that file. The fixture owns the host root and the supervisor's
 * process. As the processes run side by side, tests poll for what comes later, and check at once
 * only what a call has already waited for.
 */
#include "host/service/service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <map>
#include <thread>

#include "host/files.h"
#include "host/process.h"
#include "host/testing.h"

using namespace std::chrono_literals;
using host::Error;
using host::ServiceControl;
using host::ServiceState;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

// --- This program as the service: it writes down what it hears.

constexpr uint32_t endAsFailed = 200, endUnasked = 201, crashWhenStopped = 202;

// Appends, so that the starts of successive processes follow each other in one file. The variable
// has to be set and end in a slash.
void write(const std::string& line) {
    std::ofstream(getenv("HARLEN_HOST_ROOT") + std::string("heard"), std::ios::app) << line + "\n";
}

// The body and the handler run on different threads and meet in the promise: the body waits for
// it, the handler fulfils it with the exit code.
int serve() {
    std::promise<uint32_t> end;
    bool isToCrash = false;
    const host::ErrorCode error = host::runService(
        [&](const auto& arguments) {
            // Reported before the line is written, so a test that has seen the line can count on
            // the state Running.
            host::reportStatus({ServiceState::Running, host::Accepts::SessionChange});
            write("start" + testing::PrintToString(arguments));
            // The argument is computed first, so Stopped is reported only after the handler has
            // set the value, 0 or 7.
            host::reportStatus({ServiceState::Stopped, 0, end.get_future().get()});
        },
        [&](const ServiceControl& control) {
            write("control " + std::to_string(control.code) + " " +
                  std::to_string(control.eventType) + " " + std::to_string(control.eventData));
            // Leaves without a report of Stopped, which is a failure in spite of the exit code 0.
            if (control.code == endUnasked)
                _exit(0);
            if (control.code == ServiceControl::Stop && isToCrash)
                raise(SIGKILL);
            // This control only prepares the crash; the Stop that follows brings it about.
            isToCrash |= control.code == crashWhenStopped;
            // A promise takes one value only, so a run may get just one of these two controls.
            if (control.code == ServiceControl::Stop || control.code == endAsFailed)
                end.set_value(control.code == endAsFailed ? 7 : 0);
        });
    return int(error);
}

// --- And as its test

class Service : public testing::Test {
protected:
    Service() { m_machine.set({{"sessions", nlohmann::json::array()}}); }
    ~Service() {
        // Killed rather than asked, as a failed test may leave services that don't stop.
        if (m_supervisor)
            endSupervisor(SIGKILL);
    }

    void startSupervisor() {
        // The shell adds what the supervisor writes to stderr to the log. Because of exec it is
        // replaced by the supervisor, so the process id is the supervisor's and signals reach it
        // directly.
        m_supervisor = *host::start({"sh", "-c", "exec \"$0\" 2>>\"$1\"",
                                     host::builtFile("harlen-services"), m_machine.path() + "log"});
        // The client doesn't check the name of a query, so BadName can only come from a supervisor
        // that answers already. Until then the code is another one, such as NoSupervisor.
        ASSERT_TRUE(eventually([] { return host::queryService("").code() == Error::BadName; }));
    }
    int endSupervisor(int signal) {
        ::kill(m_supervisor, signal);
        // Sets the member to 0, so that the destructor doesn't signal a process that has been
        // waited for.
        return *host::waitFor(std::exchange(m_supervisor, 0), {});
    }

    // Without delays a failed service stays down. The reset period of an hour is far longer than a
    // test, so failures aren't forgotten in the middle of one.
    static void create(std::vector<std::chrono::milliseconds> restartDelays = {}) {
        ASSERT_EQ(host::createService("agent", {"Agent",
                                                {*host::programOf(getpid()), "--service"},
                                                "",
                                                std::move(restartDelays),
                                                1h}),
                  0u);
    }

    static ServiceState state() {
        const auto status = host::queryService("agent");
        // A failed query gives the value 0, which is none of the named states, so it can't pass
        // for Stopped.
        return status ? status->state : ServiceState();
    }

    std::string heard() const { return host::contentOf(m_machine.path() + "heard"); }
    // Looks at the end of the file only. A text that was there before matches at once, so a test
    // has to name something that the awaited event adds.
    bool hears(const std::string& text) const {
        return eventually([&] { return heard().ends_with(text); });
    }

    template <class Condition>
    static bool eventually(Condition condition) {
        // 3000 rounds of 10 ms make about 30 seconds. The condition is asked once more after the
        // loop, even when it has just held, so it must go on holding.
        for (int i = 0; i < 3000 && !condition(); ++i)
            std::this_thread::sleep_for(10ms);
        return condition();
    }

    host::TestHost m_machine;
    pid_t m_supervisor = 0;
};

TEST_F(Service, runsUntilItIsStopped) {
    create();
    startSupervisor();
    EXPECT_TRUE(hears("start{ \"agent\" }\n"));
    EXPECT_EQ(state(), ServiceState::Running);
    EXPECT_EQ(host::startService("agent"), Error::ServiceRunning);
    EXPECT_EQ(host::controlService("agent", 130), 0u);
    // Needs no polling: controlService returns after the handler has, and the line is written by
    // then.
    EXPECT_THAT(heard(), EndsWith("control 130 0 0\n"));

    EXPECT_EQ(host::controlService("agent", ServiceControl::Stop), 0u);
    // The Stop is answered when the handler is done, which may be before the body has reported
    // Stopped.
    EXPECT_EQ(host::waitForStop("agent", {30s})->state, ServiceState::Stopped);
    EXPECT_EQ(host::controlService("agent", ServiceControl::Stop), Error::ServiceNotRunning);

    // At once, though the process may still be on its way out.
    EXPECT_EQ(host::startService("agent", {"a b", "c"}), 0u);
    EXPECT_TRUE(hears("start{ \"agent\", \"a b\", \"c\" }\n"));
}

TEST_F(Service, isStartedAgainWhenItFails) {
    create({20ms});
    startSupervisor();
    const auto start = "start{ \"agent\" }\n";
    // The two ways to fail: reporting Stopped with exit code 7, and ending without a report.
    for (const uint32_t code : {endAsFailed, endUnasked}) {
        ASSERT_TRUE(hears(start));
        host::controlService("agent", code);
        EXPECT_TRUE(hears("control " + std::to_string(code) + " 0 0\n" + start));
    }

    // As after a start that fails.
    const std::string program = m_machine.path() + "agent";
    // The running process isn't affected; the missing program matters at the next start.
    host::changeService("agent", [&](auto& settings) { settings.command.front() = program; });
    EXPECT_EQ(host::controlService("agent", ServiceControl::Stop), 0u);
    EXPECT_EQ(host::waitForStop("agent", {30s})->state, ServiceState::Stopped);
    EXPECT_EQ(host::startService("agent"), Error::NotFound);
    // Nobody calls startService again. The failed start is repeated after its delay of 20 ms and
    // succeeds once the link exists.
    std::filesystem::create_symlink(*host::programOf(getpid()), program);
    ASSERT_TRUE(hears("control 1 0 0\n" + std::string(start)));

    // While it waits for the next start it can be stopped, or started at once.
    host::changeService("agent", [](auto& settings) { settings.restartDelays = {1h}; });
    // The delay of an hour was set while the service ran and counts for this failure already, so
    // the service stays in Stopped long enough to be seen there.
    host::controlService("agent", endUnasked);
    ASSERT_TRUE(eventually([] { return state() == ServiceState::Stopped; }));
    EXPECT_EQ(host::startService("agent"), 0u);
    host::controlService("agent", endUnasked);
    ASSERT_TRUE(eventually([] { return state() == ServiceState::Stopped; }));
    // Succeeds although no process runs, because it calls off the start that is due in an hour.
    // With nothing left to call off, the second Stop fails.
    EXPECT_EQ(host::controlService("agent", ServiceControl::Stop), 0u);
    EXPECT_EQ(host::controlService("agent", ServiceControl::Stop), Error::ServiceNotRunning);
}

TEST_F(Service, saysWhetherItIsStartedAgain) {
    create();
    startSupervisor();
    const auto log = [&] { return host::contentOf(m_machine.path() + "log"); };
    // The line of a start ends in a brace and that of a control in a number, so this is enough to
    // see that the service runs.
    ASSERT_TRUE(hears("}\n"));
    host::controlService("agent", endAsFailed);
    // Compared as a whole, since without delays the line must not announce another start.
    EXPECT_TRUE(eventually([&] { return log() == "agent: has ended itself with 7\n"; })) << log();

    host::changeService("agent", [](auto& settings) { settings.restartDelays = {1h}; });
    EXPECT_EQ(host::startService("agent"), 0u);
    host::controlService("agent", endAsFailed);
    EXPECT_TRUE(eventually([&] { return log().ends_with("with 7 and is started again\n"); }))
        << log();
}

TEST_F(Service, staysDownWhenItCrashesWhileItStops) {
    create({1h});
    startSupervisor();
    ASSERT_TRUE(hears("}\n"));
    host::controlService("agent", crashWhenStopped);
    host::controlService("agent", ServiceControl::Stop);
    // An end by a signal counts as 128 plus its number, here 128 + 9 = 137.
    EXPECT_EQ(host::waitForStop("agent", {30s})->exitCode, 128u + SIGKILL);
    // If the crash had led to a restart, this Stop would call it off and succeed, as in
    // isStartedAgainWhenItFails.
    EXPECT_EQ(host::controlService("agent", ServiceControl::Stop), Error::ServiceNotRunning)
        << "it waits for its next start";
}

TEST_F(Service, isStartedAgainWhileItsRecordCantBeRead) {
    create({20ms});
    startSupervisor();
    const auto start = "start{ \"agent\" }\n";
    ASSERT_TRUE(hears(start));
    // This is no JSON, so readRecord fails with DamagedStore, and the supervisor has to manage
    // without the file.
    host::replaceFile(m_machine.path() + "services/agent.json", "{dam");
    ::kill(host::childrenOf(m_supervisor).front(), SIGKILL);
    // The two starts follow each other directly, since a killed process can't write anything in
    // between.
    EXPECT_TRUE(hears(start + std::string(start)));
}

TEST_F(Service, deletedOneGoesWhenItHasStopped) {
    create();
    startSupervisor();
    ASSERT_TRUE(hears("}\n"));
    EXPECT_EQ(host::deleteService("agent"), 0u);
    // The mark counts at once for whoever asks, while the process runs on.
    EXPECT_FALSE(host::isServiceInstalled("agent"));
    EXPECT_EQ(state(), ServiceState::Running);
    EXPECT_EQ(host::createService("agent", {}), Error::ServiceMarkedForDeletion);
    EXPECT_EQ(host::startService("agent"), Error::ServiceMarkedForDeletion);
    EXPECT_EQ(host::controlService("agent", ServiceControl::Stop), 0u);
    // Polled, since the record goes only when the service has ended, which may be after the Stop
    // is answered.
    EXPECT_TRUE(
        eventually([] { return host::queryService("agent").code() == Error::ServiceUnknown; }));
    create();
    // This one was registered after the supervisor's start and never ran, so there is no end to
    // wait for and the record is gone when the call returns.
    EXPECT_EQ(host::deleteService("agent"), 0u);
    EXPECT_EQ(host::queryService("agent").code(), Error::ServiceUnknown);
}

TEST_F(Service, findsTheSystemsProgramsWhateverTheMachineSays) {
    const std::string file = m_machine.path() + "path";
    const std::string usual = "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin";
    // Writes the path it was given and ends. It has no delays, so it runs once for each
    // supervisor.
    host::createService("agent", {"", {"/bin/sh", "-c", "echo $PATH >" + file}, "", {}, {}});
    // The usual folders are added once at most: "/opt/bin" lacks both needed ones, but after the
    // first addition the second is found. "/usr/bin:/opt/bin" lacks /usr/sbin only and still gets
    // the whole list, while "/usr/sbin:/usr/bin" lacks nothing and stays as it is.
    for (const auto& [given, expected] :
         std::map<std::string, std::string>{{"$PATH:/opt/bin", usual + ":/opt/bin"},
                                            {"/opt/bin:${PATH}", "/opt/bin:" + usual},
                                            {"/opt/bin", "/opt/bin:" + usual},
                                            {"", usual},
                                            {"/usr/bin:/opt/bin", "/usr/bin:/opt/bin:" + usual},
                                            {"/usr/sbin:/usr/bin", "/usr/sbin:/usr/bin"}}) {
        m_supervisor =
            *host::start({host::builtFile("harlen-services")}, {.variables = {{"PATH", given}}});
        EXPECT_TRUE(eventually([&] { return host::contentOf(file) == expected + "\n"; }))
            << given << " became " << host::contentOf(file);
        // The next round needs its own supervisor, and only one can run at a time.
        endSupervisor(SIGKILL);
        // Otherwise the next round could read this one's result.
        std::filesystem::remove(file);
    }
}

TEST_F(Service, keepsNoProxiesThatCanBeReadAnew) {
    const std::string file = m_machine.path() + "proxies";
    // Only HTTP_PROXY stands in the machine's file, so it is dropped from the environment and
    // https_proxy stays.
    m_machine.system("/etc/environment", "HTTP_PROXY=\"http://new\" # ours\n");
    host::createService(
        "agent", {"", {"/bin/sh", "-c", "echo $HTTP_PROXY $https_proxy >" + file}, "", {}, {}});
    m_supervisor = *host::start(
        {host::builtFile("harlen-services")},
        {.variables = {{"HTTP_PROXY", "http://old# ours"}, {"https_proxy", "http://own"}}});
    // The shell leaves out an unset variable that isn't quoted, so no blank precedes the second
    // value.
    EXPECT_TRUE(eventually([&] { return host::contentOf(file) == "http://own\n"; }));
}

TEST_F(Service, hearsOfAnotherSessionAtTheConsole) {
    m_machine.set({{"consoleSession", 2}});
    create();
    startSupervisor();
    ASSERT_TRUE(hears("}\n"));
    // The supervisor may have begun to look only now.
    EXPECT_TRUE(eventually([&, session = 3]() mutable {
        m_machine.set({{"consoleSession", session++}});
        // 14 is SessionChange and 1 is ConsoleConnect. The session is left open, as any of those
        // set here may be the one that is noticed.
        return heard().find("control 14 1 ") != std::string::npos;
    }));
}

TEST_F(Service, stopsWithItsSupervisor) {
    create({20ms});
    startSupervisor();
    ASSERT_TRUE(hears("}\n"));
    EXPECT_EQ(endSupervisor(SIGTERM), 0);
    // No polling: the supervisor stops its services before it exits.
    EXPECT_THAT(heard(), EndsWith("control 1 0 0\n"));

    startSupervisor();
    ASSERT_TRUE(hears("}\n"));
    endSupervisor(SIGKILL);
    // A killed supervisor sends nothing. The service notices the broken conversation, and
    // runService itself calls the handler with Stop, some time later.
    EXPECT_TRUE(hears("control 1 0 0\n"));
}

TEST_F(Service, failures) {
    EXPECT_EQ(host::startService("agent"), Error::NoSupervisor);
    EXPECT_EQ(host::runService([](const auto&) {}, [](const auto&) {}), Error::NotAService);
    startSupervisor();
    // Now there is a supervisor, but it didn't start this process.
    EXPECT_EQ(host::runService([](const auto&) {}, [](const auto&) {}), Error::NotAService);
    EXPECT_EQ(host::reportStatus({}), Error::NotAService);
    EXPECT_EQ(host::startService("agent"), Error::ServiceUnknown);
    EXPECT_EQ(host::createService("../agent", {}), Error::BadName);
    EXPECT_EQ(host::createService("agent", {"", {"/missing"}, "", {}, {}}), 0u);
    EXPECT_EQ(host::createService("agent", {}), Error::ServiceExists);
    EXPECT_EQ(host::startService("agent"), Error::NotFound);
    host::changeService("agent", [](auto& settings) { settings.command = {"/bin/true"}; });
    // The program can be started, but it ends without ever having reported a state.
    EXPECT_EQ(host::startService("agent"), Error::ServiceSilent);
    EXPECT_EQ(*host::waitFor(*host::start({host::builtFile("harlen-services")}), {}), 1)
        << "one is enough";
}

TEST_F(Service, isControlledFromAShell) {
    // Gives the exit code, a blank and the output. Messages on stderr aren't part of it, so a
    // failure shows as "1 " or "2 ".
    const auto say = [](std::vector<std::string> words) {
        words.insert(words.begin(), host::builtFile("harlen-services"));
        const auto output = host::run(words);
        return std::to_string(output->exitCode) + " " + output->text;
    };
    EXPECT_EQ(say({"run", "agent"}), "2 ");
    EXPECT_EQ(say({"install", "agent", *host::programOf(getpid()), "--service"}), "0 ");
    // The name is taken, and the first registration stays, as the start below shows.
    EXPECT_EQ(say({"install", "agent", "other"}), "1 ");
    startSupervisor();
    ASSERT_TRUE(hears("}\n"));
    EXPECT_EQ(say({"status", "agent"}), "0 running\n");
    // The command waits until the service has stopped, so the status after it is certain.
    EXPECT_EQ(say({"stop", "agent"}), "0 ");
    EXPECT_EQ(say({"status", "agent"}), "0 stopped\n");
    EXPECT_EQ(say({"start", "agent"}), "0 ");
    EXPECT_EQ(say({"uninstall", "agent"}), "0 ");
    // The record is removed after the service has ended, which may be a little later than the
    // command returns.
    EXPECT_TRUE(eventually([&] { return say({"status", "agent"}) == "1 "; }));
    // A single word is neither a command with a name nor the call without arguments, so the usage
    // follows, with 2.
    EXPECT_EQ(say({"agent"}), "2 ");
}

}  // namespace

int main(int count, char** arguments) {
    // Has to come before the tests are set up: the supervisor starts this program with the option
    // that create registers, and such a process must serve instead of testing.
    if (count > 1 && std::string_view(arguments[1]) == "--service")
        return serve();
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
