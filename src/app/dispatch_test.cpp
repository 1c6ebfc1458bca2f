#include <gmock/gmock.h>

#include "app/testing.h"
#include "host/process.h"
#include "peers/server.h"

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

class Program : public Installation {
protected:
    void log(const std::string& category) {
        m_machine.system("/etc/harlen/tavlo.ini", "[tavlo/agent]\noutput=" + path("log") +
                                                      "\ncategory." + category + "=Dbg1\n");
    }
};

TEST_F(Program, needsToKnowItsSiteAndItsData) {
    EXPECT_EQ(run({"--test"}).exitCode, 0);
    const auto alone = run({"--appdata", path("data")});
    EXPECT_EQ(alone.exitCode, 255);
    EXPECT_THAT(alone.text, HasSubstr("server.lic"));

    m_site.install(path("agent"));
    EXPECT_EQ(run({}).exitCode, 27);
    m_settings.deleteValue("appdata");
    EXPECT_EQ(run({"--appdata", path("data")}).exitCode, 27);
    for (const auto& arguments : std::vector<std::vector<std::string>>{{}, {"--appdata"}}) {
        const auto lost = run(arguments);
        EXPECT_EQ(lost.exitCode, 20);
        EXPECT_EQ(lost.text, "no appdata found in app ini nor was --appdata argument given\n");
    }
}

TEST_F(Program, doesWhatItsOptionsSay) {
    m_site.install(path("agent"));
    CINIFileConfigDB(path("data/secure/settings.ini")).setValue("state", "connected");
    const auto agent = host::FileLock::take(path("data/secure/agent.lock"), {});  // it runs
    const struct {
        std::vector<std::string> arguments;
        int code;
    } cases[] = {
        {{"--verify-online"}, 0},
        {{"--VERIFY-ONLINE"}, 27},
        {{"--uninstall-nsis"}, 27},  // without its value
        {{"--uninstall-nsis", "--verify-online"}, 0},
        {{"-sendcrash"}, 1},
        {{"-general-exec"}, 1},
        {{"--quiet-restart-service"}, 0},
        {{"--cxn-factory-proxy-detect"}, 1},
        {{"--test-crash", "-test"}, 0},
    };
    for (const auto& [arguments, code] : cases)
        EXPECT_EQ(run(arguments).exitCode, code) << arguments[0];
}

TEST_F(Program, hearsWhenTheAgentIsOnline) {
    m_site.install(path("agent"));
    CINIFileConfigDB settings(path("data/secure/settings.ini"));
    settings.setValue("state", "connected");  // left by one that was killed
    const pid_t waiting = *host::start({path("agent/harlen-client"), "--verify-online"});
    EXPECT_EQ(host::waitFor(waiting, {1s}).code(), host::Error::TimedOut);
    EXPECT_EQ(settings.getValue("reconnect_now"), "");

    settings.setValue("state", "disconnected");
    const auto agent = host::FileLock::take(path("data/secure/agent.lock"), {});
    EXPECT_FALSE(host::waitUntil({{20s}}, [&](auto slice) {
        std::this_thread::sleep_for(std::min<std::chrono::milliseconds>(slice, 10ms));
        return settings.getValue("reconnect_now") == "1";
    }));
    settings.setValue("state", "connected");
    EXPECT_EQ(*host::waitFor(waiting, {20s}), 0);
    EXPECT_EQ(settings.getValue("reconnect_now"), "0");
}

TEST_F(Program, findsTheMachinesAgentOnlineWhoeverOwnsItsFolder) {
    m_site.install(path("agent"));
    m_settings.setValue("system_install", "1");
    CINIFileConfigDB(path("data/secure/settings.ini")).setValue("state", "connected");
    const auto agent = host::FileLock::take(path("data/secure/agent.lock"), {});
    for (const char* folder : {"data", "data/secure"}) {
        if (chown(path(folder).c_str(), 65534, 65534) != 0)
            GTEST_SKIP() << "needs the right to give files away";
    }
    EXPECT_EQ(run({"--verify-online"}).exitCode, 0);
}

TEST_F(Program, namesTheOptionThatItDoesNotKnow) {
    m_site.install(path("agent"));
    const std::string link = "harlen-acme:?supportSessionStartInfo=S3CRET";
    const struct {
        std::vector<std::string> arguments;
        const char* named;
    } cases[] = {
        {{"--verify_online"}, ": --verify_online"},
        {{"--appdata", path("data"), "-h"}, ": -h"},
        {{"--launch_session", link}, ": --launch_session"},
        {{"--launch-session=" + link}, ": --launch-session"},
        {{link}, ""},
        {{}, ""},
    };
    log("NONE");
    for (const auto& [arguments, named] : cases)
        EXPECT_EQ(run(arguments).text, "unhandled arguments" + std::string(named) + "\n");
    EXPECT_THAT(read("log"), Not(HasSubstr("S3CRET")));
}

TEST_F(Program, asksTheNextNameServerSoonerThanUsual) {
    m_site.install(path("agent"));
    writeProgram("show", "echo $RES_OPTIONS >" + path("part") + "; mv " + path("part") + " $0.out");
    for (const auto& [file, options] : {std::pair{"# timeout:9\n", "timeout:2 attempts:5\n"},
                                        {"options rotate timeout:1\n", "\n"}}) {
        m_machine.system("/etc/resolv.conf", file);
        std::filesystem::remove(path("show.out"));
        EXPECT_EQ(run({"-general-exec", path("show")}).exitCode, 0);
        EXPECT_EQ(read("show.out"), options) << file;
    }
}

TEST_F(Program, rewritesSettingsOfOlderInstallers) {
    m_site.install(path("agent"));
    write("agent/settings.ini", "[General]\nappdata=" + path("d\xe4ten") + "\n");
    std::filesystem::create_directories(path("d\xc3\xa4ten/secure"));
    write("d\xc3\xa4ten/secure/settings.ini", "[General]\nname=K\xf6ln\n");
    EXPECT_EQ(run({"--reencode-ini"}).exitCode, 0);
    EXPECT_EQ(read("d\xc3\xa4ten/secure/settings.ini"),
              "\xef\xbb\xbf[General]\nname=K\xc3\xb6ln\n");
}

TEST_F(Program, endsTheOthersThatRunIt) {
    m_site.install(path("agent"));
    const auto start = [&] {
        return *host::start({path("agent/harlen-client"), "--verify-online"});
    };
    const pid_t spared = start(), other = start();
    EXPECT_EQ(
        run({"--kill-image-processes", "--kill-image-processes-exclude", std::to_string(spared)})
            .exitCode,
        0);
    EXPECT_EQ(*host::waitFor(other, {1min}), 128 + SIGKILL);
    EXPECT_EQ(host::waitFor(spared, {0ms}).code(), host::Error::TimedOut);
    host::kill(spared);
    EXPECT_TRUE(host::waitFor(spared, {1min}));
}

TEST_F(Program, keepsALinksSecretsOutOfItsLog) {
    m_site.install(path("agent"));
    log("NONE");
    run({"--launch-session", "harlen-acme:?supportSessionStartInfo=S3CRET"});
    EXPECT_THAT(read("log"), HasSubstr("[--launch-session] [harlen-acme:?hidden] "));
    EXPECT_THAT(read("log"), Not(HasSubstr("S3CRET")));
}

TEST_F(Program, reportsItsCrash) {
    const host::TestCertificates certificates(m_machine);
    certificates.make("server", "/CN=localhost", {"subjectAltName=DNS:localhost"});
    std::string head;
    {
        const peers::Server collector([&](CTCPSocket& client) {
            head =
                peers::readHead(*peers::startTLS(client, peers::identity(certificates, "server")));
        });
        m_site.trust({certificates.der("server")});
        m_site.set("CRASH_HOST", "localhost:" + std::to_string(collector.port()));
        m_site.install(path("agent"));
        EXPECT_NE(run({"--test-crash"}).exitCode, 0);
        EXPECT_EQ(head, "") << "the site doesn't want to know";

        m_site.set("CRASHDUMP", "1");
        m_site.install(path("agent"));
        EXPECT_EQ(run({"--test-crash"}).exitCode, 128 + SIGSEGV);
    }
    EXPECT_THAT(head, HasSubstr("KS-CrashDump"));
}

}  // namespace
