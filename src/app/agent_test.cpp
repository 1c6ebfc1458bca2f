// The whole agent as a service, from the program that is installed to the appliance.

#include <gmock/gmock.h>
#include <sys/ptrace.h>
#include <sys/wait.h>

#include <future>

#include "agent/common/settings.h"
#include "agent/update/testing.h"
#include "app/instance.h"
#include "app/testing.h"
#include "crypto/hash.h"
#include "host/test_display.h"
#include "host/user.h"
#include "peers/appliance.h"
#include "runtime/clocks.h"
#include "service/service_win32.h"

using namespace std::chrono_literals;
using host::ServiceState;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

class Agent : public Installation {
protected:
    Agent() {
        m_machine.set({{"sessions", nlohmann::json::array()}, {"uptime", 3600}});
        m_machine.system("/etc/harlen/tavlo.ini", "[tavlo/agent]\noutput=" + path("log") +
                                                      "\ncategory.ALL=Info\ncategory.DATO=Dbg3\n");
        m_site.set("WWWHOST", "localhost");
        m_site.set("ACCEPT_CODE_SIGNING_CERT_SUBJECTS", "/O=Org;");
        m_site.install(path("agent"));

        m_supervisor = *host::start({host::builtFile("harlen-services")});
        while (host::queryService("agent").code() == host::Error::NoSupervisor)
            std::this_thread::sleep_for(10ms);
        m_service.Install("Agent", "", path("agent/harlen-client"), {"--service", "agent"}, 0s);
        m_service.SetRestart(10ms);
    }
    ~Agent() override {
        kill(m_supervisor, SIGTERM);
        EXPECT_EQ(*host::waitFor(m_supervisor, {}), 0);
        if (HasFailure())
            std::cerr << read("log");
    }

    // The key with which it has logged in.
    std::string key() { return m_appliance.wait("thinHarlenAuthenticate")["key"]; }
    void waitUntilOnline() {
        key();
        EXPECT_EQ(run({"--verify-online"}).exitCode, 0);
    }
    std::string log() const { return read("log"); }
    void waitForLog(const std::string& text) const {
        EXPECT_FALSE(host::waitUntil({{1min}}, [&](auto) {
            std::this_thread::sleep_for(100ms);
            return log().find(text) != std::string::npos;
        })) << text;
    }
    // None: it wasn't started again.
    std::vector<pid_t> processes() const { return host::childrenOf(m_supervisor); }
    void expectEnd(std::chrono::milliseconds within) const {
        const auto end = host::waitForStop("agent", {within});
        EXPECT_EQ(end->state, ServiceState::Stopped);
        EXPECT_EQ(end->exitCode, 0u);
        while (!processes().empty())
            std::this_thread::sleep_for(10ms);
        std::this_thread::sleep_for(100ms);
        EXPECT_TRUE(processes().empty());
    }

    peers::Appliance m_appliance{m_machine, m_site};
    CINIFileConfigDB m_stored{path("data/secure/settings.ini")};  // the agent's
    AServiceWin32 m_service{"agent", 5s};
    pid_t m_supervisor;
};

TEST_F(Agent, keepsItsKeyWhateverEndsIt) {
    m_settings.setValue("vc_name", "Till 4", "deploy-params");
    m_appliance.on("thinHarlenAuthenticate",
                   {"send thinHarlenAuthenticateSuccess key=KEY updateToken=TOKEN"});
    ASSERT_TRUE(m_service.Start());
    EXPECT_EQ(key(), "");
    host::waitUntil({{1min}}, [this](auto) {
        std::this_thread::sleep_for(10ms);
        return m_stored.getValue("authKey") == "KEY";
    });
    EXPECT_EQ(m_settings.getValue("vc_name", {}, "deploy-params"), "");

    EXPECT_EQ(host::controlService("agent", host::ServiceControl::Stop), 0u);
    expectEnd(7s);
    EXPECT_EQ(m_stored.getValue("state"), "disconnected");
    ASSERT_TRUE(m_service.Start());
    EXPECT_EQ(key(), "KEY");

    kill(processes().at(0), SIGKILL);
    EXPECT_EQ(key(), "KEY") << "started again";
}

TEST_F(Agent, stopsInTimeWhateverItWaitsFor) {
    m_stored.setValue("authKey", "KEY");
    m_appliance.on("/get_rdf", {});
    ASSERT_TRUE(m_service.Start());
    m_appliance.wait("/get_rdf");
    EXPECT_EQ(host::controlService("agent", host::ServiceControl::Stop), 0u);
    expectEnd(7s);
}

TEST_F(Agent, isntMadeWhenItIsToldToEndBefore) {
    dharl::Instance::quit(7);
    try {
        dharl::Instance("agent", m_stored, m_stored, dharl::Instance::Kind::Service);
        FAIL();
    } catch (const ev::ExitException& end) {
        EXPECT_EQ(end.code(), 7);
    }
}

// A thread of another process that gets no further, as in a folder of a dead file server.
class HaltedThread {
public:
    HaltedThread(pid_t process, const std::string& name) {
        for (const auto& entry :
             std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/task")) {
            if (host::contentOf(entry.path() / "comm") == name + "\n")
                m_thread = std::stoi(entry.path().filename());
        }
        m_isHalted = m_thread && ptrace(PTRACE_SEIZE, m_thread, 0, 0) == 0 &&
                     ptrace(PTRACE_INTERRUPT, m_thread, 0, 0) == 0;
    }

    bool isHalted() const { return m_isHalted; }
    void waitForEnd() const {
        int status;
        do
            waitpid(m_thread, &status, __WALL);
        while (WIFSTOPPED(status));
    }

private:
    pid_t m_thread = 0;
    bool m_isHalted;
};

TEST_F(Agent, startsAfreshWhateverItWaitsFor) {
    ASSERT_TRUE(m_service.Start());
    waitUntilOnline();
    m_appliance.tell({"send thinAccountDiscovery jobId=JOB"});
    m_appliance.wait("thinAccountDiscoveryResult");
    const HaltedThread accounts(processes().at(0), "accounts");
    if (!accounts.isHalted())
        GTEST_SKIP() << "needs the right to trace processes";
    m_appliance.tell({"send thinHarlenUnharl reason=retired"});
    accounts.waitForEnd();
    key();
}

TEST_F(Agent, showsItselfInTheSessionsOfUsers) {
    m_machine.set(
        {{"sessions",
          {{{"id", 2},
            {"user", host::currentUser().name},
            {"environment",
             {{"QT_QPA_PLATFORM", "offscreen"}, {"ASAN_OPTIONS", "detect_odr_violation=0"}}}}}}});
    ASSERT_TRUE(m_service.Start());
    waitUntilOnline();
    waitForLog("connected to service");
    m_appliance.tell({"send thinHarlenUnharl reason=retired"});
    waitForLog("received farewell from service");
}

TEST_F(Agent, startsSessionsWhereTheirUserIsAndOthersAtTheConsole) {
    const TestInstallers installers(m_machine, m_site);
    const std::string startInfo(30, 'i'),
        client = installers.make("client.run",
                                 "{ echo $DISPLAY $OTHER $https_proxy; cat $XAUTHORITY; } >" +
                                     path("part") + "; mv " + path("part") + " " + path("desktop"));
    std::filesystem::permissions(client, std::filesystem::perms(0755));
    std::ostringstream content;
    content << std::ifstream(client).rdbuf();
    const std::string hash =
        crypto::hash::engine()
            .digest(crypto::hash::Algorithm::SHA256, content.str().data(), content.str().size())
            .toHex();
    harlen::HarlenClientSettings stored(m_stored);
    stored.setCachedWqcPath(client);
    stored.setCachedWqcHash(hash);
    m_appliance.on("/get_wqc", {"answer 304"});
    ASSERT_TRUE(m_service.Start());
    key();

    const auto follow = [&](const std::string& scheme) {
        return run({"--launch-session", scheme + ":?supportSessionStartInfo=" + startInfo})
            .exitCode;
    };
    EXPECT_EQ(follow("harlen-acme"), 0);
    waitForLog("launchSessionFromURL called when not configured to be allowed");
    stored.setAllowPortalsToStartSession(true);
    EXPECT_EQ(follow("harlen-other"), 0);
    waitForLog("bad URL [harlen-other:?supportSessionStartInfo=hidden]");

    const host::TestDisplay display;
    write("console-cookies", host::cookie("pc", "console's"));
    write("user-cookies", host::cookie("pc", "user's"));
    m_machine.set({{"consoleSession", 2},
                   {"sessions",
                    {{{"id", 2},
                      {"user", host::currentUser().name},
                      {"environment",
                       {{"DISPLAY", display.name() + ".0"},
                        {"XAUTHORITY", path("console-cookies")},
                        {"OTHER", "x"}}}}}}});
    setenv("XAUTHORITY", path("user-cookies").c_str(), true);
    setenv("DISPLAY", "elsewhere:0", true);
    EXPECT_NE(follow("harlen-acme"), 0);
    setenv("DISPLAY", display.name().c_str(), true);
    EXPECT_EQ(follow("harlen-acme"), 0);
    EXPECT_EQ(installers.told(), "--start-info\n" + startInfo + "\n");
    EXPECT_THAT(read("desktop"), AllOf(StartsWith(display.name() + "\n"), HasSubstr("user's")));
    std::filesystem::remove(path("desktop"));
    m_machine.system("/etc/environment", "https_proxy=http://proxy:3128\n");
    m_appliance.tell(
        {"send thinHarlenStartSession key=KEY quietMode=1 startInformation=" + startInfo});
    EXPECT_THAT(read("desktop"), AllOf(StartsWith(display.name() + ".0 http://proxy:3128\n"),
                                       HasSubstr("console's")));
    EXPECT_THAT(log(), Not(HasSubstr(startInfo)));

    std::filesystem::create_directory(path("other"));
    for (const char* file : {"harlen-client", "server.lic", "settings.ini"})
        std::filesystem::copy(path("agent/") + file, path("other"));
    EXPECT_EQ(
        host::run({path("other/harlen-client"), "--launch-session", "harlen-acme:"})->exitCode, 20);
    waitForLog("invalid binary path of peer");
}

TEST_F(Agent, startsAgainWithItsUpgrade) {
    const TestInstallers installers(m_machine, m_site);
    m_appliance.on("asksForBuild", {"answer 101", "line '" + ownVersion() + ";r2;d2;'"});
    m_appliance.on("needsUpdate", {"install " + installers.make("setup.run"), "close"});
    ASSERT_TRUE(m_service.Start());
    waitUntilOnline();
    const pid_t old = processes().at(0);
    m_appliance.tell(
        {"send thinVersioningBeginUpgrade "
         "'protocol=tolvane support desk harlen client upgrade' reset=0"});
    EXPECT_THAT(installers.told(), HasSubstr("/U\n" + path("agent")));
    key();
    EXPECT_THAT(processes(), Not(testing::Contains(old)));
    waitForLog("terminating for upgrade");
}

TEST_F(Agent, endsWhenItsRemovalIsAnnounced) {
    m_appliance.on("thinHarlenUnharl", {"send thinHarlenUnharl reason=done"});
    ASSERT_TRUE(m_service.Start());
    waitUntilOnline();
    EXPECT_EQ(run({"--farewell"}).exitCode, 0);
    m_appliance.wait("thinHarlenUnharl");
    expectEnd(10s);
    EXPECT_FALSE(std::filesystem::exists(path("removed")));
}

TEST_F(Agent, isRemovedWhenTheApplianceWantsThat) {
    ASSERT_TRUE(m_service.Start());
    waitUntilOnline();
    m_appliance.tell({"send thinHarlenUnharl reason=retired"});
    EXPECT_EQ(read("removed"), "\n");
    waitForLog("uninstalling -- ");
}

TEST_F(Agent, runsBesideItsUserInterface) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    // The library of the user interface has what the program has, too, but uses the program's.
    setenv("ASAN_OPTIONS", "detect_odr_violation=0", 1);
    auto run = std::async(std::launch::async, [this] { return this->run({"--full"}); });
    waitUntilOnline();
    waitForLog("connected to service");
    m_appliance.tell({"send thinHarlenUnharl reason=retired"});
    const auto end = run.get();
    EXPECT_EQ(end.exitCode, 26) << end.text;
    EXPECT_EQ(read("removed"), "ALLUSERS=\n");
}

}  // namespace

// The cases mostly wait, so they do it at the same time, each in a process of its own.
int main(int count, char** arguments) {
    std::vector<std::string> command(arguments, arguments + count);
    testing::InitGoogleTest(&count, arguments);
    if (getenv("GTEST_TOTAL_SHARDS"))
        return RUN_ALL_TESTS();

    command[0] = *host::programOf(getpid());
    const int cases = testing::UnitTest::GetInstance()->total_test_count();
    setenv("GTEST_TOTAL_SHARDS", std::to_string(cases).c_str(), 1);
    std::vector<pid_t> processes;
    for (int i = 0; i < cases; ++i) {
        setenv("GTEST_SHARD_INDEX", std::to_string(i).c_str(), 1);
        processes.push_back(*host::start(command));
    }
    int failures = 0;
    for (const pid_t process : processes)
        failures += *host::waitFor(process, {}) != 0;
    return failures;
}
