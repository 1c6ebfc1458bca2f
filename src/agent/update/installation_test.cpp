#include "agent/update/installation.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "agent/common/testing.h"
#include "agent/update/harlen_updater_client.h"
#include "agent/update/run_copy.h"
#include "agent/update/testing.h"
#include "host/clock.h"
#include "host/user.h"
#include "log/config.h"
#include "runtime/thread.h"

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class Installation : public testing::Test {
protected:
    // What it threw, or whether the installer was accepted.
    std::string execute(const std::string& path, ExecuteBehavior behavior,
                        const std::vector<std::string>& arguments = {}) {
        try {
            harlen::HarlenClientAutoUpdaterClient updater(m_agent);
            Installer installer{CFile(path), arguments, behavior};
            return runInstaller(updater, {"25.2", "r3", "d3"}, installer) ? "accepted" : "refused";
        } catch (const std::exception& error) {
            return error.what();
        }
    }
    // What the agent has been asked to do since the last time.
    std::string asked() {
        std::string all, note;
        while (!(note = m_agent.next({0ms})).empty())
            all += note + "|";
        return all;
    }

    host::TestHost m_machine;
    TestSite m_site;
    const TestInstallers m_installers{m_machine, m_site};
    harlen::TestAgent m_agent{m_machine};
    AConfigDB& m_settings = m_agent.settings().db();
};

constexpr auto prepared = "aboutToUpgrade 25.2;r3;d3;|";
constexpr auto ended = "aboutToUpgrade 25.2;r3;d3;|terminateForUpgrade|";

TEST_F(Installation, endsTheAgentOrNot) {
    const CPath end = m_machine.path() + "end";
    std::string file = m_installers.make("setup.run", "sleep 0.2; touch " + end.path());
    EXPECT_EQ(execute(file, ExecuteBehavior::GoOn, {"", "a b"}), "accepted");
    EXPECT_TRUE(end.exists()) << "the upgrade lasts as long";
    EXPECT_THAT(m_installers.told(), StartsWith("a b\n/U\n"));
    EXPECT_EQ(asked(), prepared);
    EXPECT_TRUE(CPath(file).exists());

    EXPECT_EQ(execute(file, ExecuteBehavior::EndAgent), "accepted");
    EXPECT_NE(m_installers.told(), "");
    EXPECT_EQ(asked(), ended);
    EXPECT_TRUE(CPath(file).exists());

    file = m_installers.make("other.run", "echo broken; exit 3");
    EXPECT_EQ(execute(file, ExecuteBehavior::Wait),
              "the update installer ended with 3 -- broken\n");
    EXPECT_NE(m_installers.told(), "");
    EXPECT_FALSE(CPath(file).exists());
}

TEST_F(Installation, runsForTheUserAtTheMachine) {
    const std::string folder = m_machine.path() + "written/";
    std::filesystem::create_directory(folder);
    std::filesystem::permissions(folder, std::filesystem::perms::all);
    const std::string path = m_installers.make("setup.run", "echo $DISPLAY >" + folder + "display");
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    // Only root can act for others.
    const std::string user = geteuid() == 0 ? "nobody" : host::userOf(geteuid()).name;
    const auto execute = [&] {
        CAutoUpdaterClient updater(m_settings);
        Installer installer{CFile(path), {}, ExecuteBehavior::GoOn, true};
        runInstaller(updater, {}, installer);
    };
    m_machine.set(
        {{"consoleSession", 2},
         {"sessions", {{{"id", 2}, {"user", user}, {"environment", {{"DISPLAY", ":7"}}}}}}});
    execute();
    // In most containers root can't see whether others' programs still run.
    EXPECT_FALSE(host::waitUntil({{1min}}, [&](auto) {
        std::this_thread::sleep_for(10ms);
        return host::contentOf(folder + "display") == ":7\n";
    }));

    m_machine.set({{"consoleSession", 0}});
    try {
        execute();
        ADD_FAILURE();
    } catch (const CAutoUpdaterClient::UpdateException& error) {
        EXPECT_EQ(error.exitCode, -1);
    }
}

TEST_F(Installation, leavesTheAgentAloneWhenItCannotStart) {
    const tavlo::Capture log(tavlo::Category::AUTO_UPDATER, tavlo::Level::ERROR);
    for (const char* name : {"setup.run", "setup.msi"}) {
        const std::string file = m_installers.make(name);
        m_machine.set({{"fail", {{"process.start", int(host::Error::NotAllowed)}}}});
        EXPECT_EQ(execute(file, ExecuteBehavior::EndAgent), "error spawning update installer (1)");
        m_machine.set({{"fail", nullptr}});
        EXPECT_EQ(asked(), prepared);
        EXPECT_FALSE(CPath(file).exists());
        EXPECT_TRUE(log.contains("error starting '" + file + "' -- "));
    }
}

TEST_F(Installation, runsOnlyWhatAnAcceptedPublisherHasSigned) {
    for (const char* name : {"setup.run", "setup.msi"}) {
        m_site.set("ACCEPT_CODE_SIGNING_CERT_SUBJECTS", "/O=Other");
        const std::string file = m_installers.make(name);
        EXPECT_EQ(execute(file, ExecuteBehavior::Wait), "refused");
        EXPECT_FALSE(CPath(file).exists());
        EXPECT_EQ(asked(), "");
    }
    m_agent.isADrone = true;
    EXPECT_EQ(execute(m_installers.make("setup.run"), ExecuteBehavior::Wait), "refused");
    EXPECT_EQ(m_settings.getValue("dms_command"), "");

    m_site.set("ACCEPT_CODE_SIGNING_CERT_SUBJECTS", "/O=Org");
    m_machine.set({{"osType", "0x14110101"}});  // too old to check signatures
    EXPECT_EQ(execute(m_installers.make("setup.run"), ExecuteBehavior::Wait), "refused");
    EXPECT_EQ(m_installers.told(0ms), "");
}

TEST_F(Installation, leavesItToTheManagerOfADrone) {
    m_agent.isADrone = true;
    const std::string file = m_installers.make("setup.run");
    EXPECT_EQ(execute(file, ExecuteBehavior::EndAgent, {"a;b", "c"}), "accepted");
    EXPECT_EQ(asked(), "updateHandedToDroneManager|terminateForUpgrade|");
    EXPECT_EQ(m_settings.getInt("dms_command"), 2);
    EXPECT_EQ(m_settings.getValue("dms_auto_update_filename"), file);
    EXPECT_EQ(m_settings.getValue("dms_auto_update_parameters"), "a\\;b;c;");
    EXPECT_TRUE(CPath(file).exists());
}

TEST_F(Installation, tellsAPackageWhatItReplaces) {
    m_settings.setValue("msi_upgrade_code", "{U}");
    m_settings.setInt("system_install", 0);
    legacyInstallDir() = "/old agent";
    // An option could name another package than the one that was checked.
    EXPECT_EQ(execute(m_installers.make("Setup.MSI"), ExecuteBehavior::Wait,
                      {"KEY=\"a b\"", "/i", "/bin/sh"}),
              "accepted");
    EXPECT_EQ(m_installers.told(),
              "KEY=a b\nREMOVE_INSTALLER=1\nIS_AUTO_UPDATE=2\n"
              "PREV_UPGRADE_CODE={U}\nPREV_APP_DATA=" +
                  m_machine.path() + "data/\nALLUSERS=\nINSTALLDIR=/old agent\n");
    EXPECT_EQ(asked(), ended);
    legacyInstallDir().clear();
}

TEST_F(Installation, logsAPackageBesideTheAgent) {
    const std::string log = m_machine.path() + "agent.log";
    std::ofstream(m_machine.path() + "tavlo.ini")
        << "[tavlo/agent]\noutput=" << log << "\ncategory.ALL=Dbg1\n";
    tavloReadConfig(m_machine.path() + "tavlo.ini");
    const CPath installationLog = m_machine.path() + "agent-msi.log";
    EXPECT_EQ(execute(m_installers.make("setup.msi"), ExecuteBehavior::Wait), "accepted");
    EXPECT_TRUE(installationLog.exists());

    std::filesystem::remove(installationLog.path());
    std::filesystem::create_directory(installationLog.path());
    EXPECT_EQ(execute(m_installers.make("setup.msi"), ExecuteBehavior::Wait), "accepted");
    tavloInitialize();
}

TEST_F(Installation, triesAPackageAgainWhileAnotherIsInstalled) {
    const std::string file = m_installers.make("setup.msi", "echo broken; exit 1");
    EXPECT_EQ(execute(file, ExecuteBehavior::Wait), "failed to install the msi -- (1603) broken\n");
    EXPECT_FALSE(CPath(file).exists());

    m_installers.make("setup.msi");
    m_machine.set({{"fail", {{"installer.run", {1618, 3010}}}}});
    std::string result;
    CThread thread;
    thread.start([&] { result = execute(file, ExecuteBehavior::Wait); });
    int pauses = 0;
    for (; pauses < 60 && !thread.wait({1s}); ++pauses)
        host::shiftClocks(30s, 30s);
    EXPECT_GT(pauses, 0);
    EXPECT_EQ(result, "accepted");
}

TEST_F(Installation, leavesInstallersRunningWhenItHasToStop) {
    for (const char* name : {"setup.run", "setup.msi"}) {
        const std::string file = m_installers.make(name, "sleep 5");
        std::string result;
        CThread thread;
        thread.start([&] { result = execute(file, ExecuteBehavior::Wait); });
        EXPECT_NE(m_installers.told(), "");
        thread.requestStop();
        EXPECT_TRUE(thread.wait({4s}));
        EXPECT_THAT(result, HasSubstr("stopped"));
        EXPECT_TRUE(CPath(file).exists());
    }
}

TEST_F(Installation, runsFromAFolderThatNobodyElseCouldWriteTo) {
    const CDir folder = m_machine.path() + "common/brand-au";
    std::filesystem::create_directories(folder.path());
    std::filesystem::permissions(folder.path(), std::filesystem::perms::all);
    std::ofstream((folder / "planted").path());

    const std::string file = m_installers.make("setup.run");
    const CPath copy = makeRunCopy(file, "setup.run", m_settings);
    EXPECT_EQ(copy.getDirectory(), folder.getFullPath());
    EXPECT_EQ(std::filesystem::status(folder.path()).permissions(),
              std::filesystem::perms::owner_all);
    EXPECT_FALSE((folder / "planted").exists());

    // What runs isn't written to.
    std::filesystem::remove(copy.path());
    std::filesystem::copy("/bin/sleep", copy.path());
    const auto busy = host::start({copy.path(), "60"});
    EXPECT_NE(makeRunCopy(file, "setup.run", m_settings).path(), copy.path());
    EXPECT_TRUE(copy.exists());
    host::kill(*busy);
    EXPECT_TRUE(host::waitFor(*busy, {}));

    // Earlier ones have failed.
    makeRunCopy(file, "next.run", m_settings);
    EXPECT_EQ(CPath::listEntries(folder).size(), 1u);
}

}  // namespace
