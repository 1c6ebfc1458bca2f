#include "agent/update/upgrade_thread.h"

#include <gmock/gmock.h>

#include "agent/common/testing.h"
#include "agent/update/testing.h"
#include "agent/update/upgrade_protocol.h"
#include "host/clock.h"
#include "peers/appliance.h"
#include "platform/environment.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

class Upgrade : public testing::Test {
protected:
    Upgrade() {
        m_settings.setValue("build_version", ownVersion());
        m_settings.setValue("build_revision", "r1");
        m_settings.setValue("build_date", "d1");
        m_appliance.on("asksForBuild",
                       {"answer 101", "line '" + ownVersion() + ";r2;d2;|winNT-64=r2'"});
        m_events.eventUpgradeStatus.connect(
            &m_slots, [this](harlen::HarlenClientUpgradeStatus status, const std::string& reason) {
                m_agent.note("status " + std::to_string(int(status)) + " " + reason);
            });
    }

    // Tells how it ended.
    std::string upgrade(bool reset = false) {
        harlen::HarlenClientUpgradeThread thread(
            m_agent, m_events, "tolvane support desk harlen client upgrade", reset);
        EXPECT_EQ(m_agent.next(), "status 2 ");
        std::string note;
        while (!(note = m_agent.next()).empty() && !note.starts_with("status"))
            m_asked.push_back(note);
        return note;
    }

    host::TestHost m_machine;
    TestSite m_site;
    peers::Appliance m_appliance{m_machine, m_site};
    const TestInstallers m_installers{m_machine, m_site};
    harlen::TestAgent m_agent{m_machine};
    AConfigDB& m_settings = m_agent.settings().db();
    std::vector<std::string> m_asked;
    harlen::HarlenClientEvents m_events;
    signals::has_slots m_slots;
};

TEST_F(Upgrade, fetchesAnInstallerAndRunsIt) {
    CAutoUpdaterClient(m_settings).setUpdateToken("T1");
    m_appliance.on(
        "needsUpdate",
        {"install " + m_installers.make("setup.run") + R"( args='["a b", "c"]')", "close"});
    EXPECT_EQ(upgrade(), "status 3 ");
    EXPECT_EQ(m_installers.told(), "a b\nc\n/U\n" + CEnvironment::GetExeDir().path() + "\n");
    EXPECT_THAT(m_asked,
                ElementsAre("aboutToUpgrade " + ownVersion() + ";r2;d2;", "terminateForUpgrade"));
    const auto request = m_appliance.wait("needsUpdate");
    EXPECT_EQ(request["update_token"], "T1");
    EXPECT_FALSE(request.contains("cached_hash"));

    // The old build runs again: something went wrong.
    EXPECT_THAT(upgrade(), EndsWith("(1gws)"));
    m_appliance.wait("leaving");
    host::shiftClocks(61s, 61s);
    EXPECT_EQ(upgrade(), "status 3 ");
    EXPECT_TRUE(m_appliance.wait("needsUpdate").contains("cached_hash"));
    EXPECT_NE(m_installers.told(), "");

    const CPath copy = m_settings.getValue("autoupdate_installer");
    EXPECT_TRUE(copy.exists());
    m_settings.setValue("build_revision", "r2");
    EXPECT_EQ(upgrade(), "status 3 ");
    m_appliance.wait("good");
    EXPECT_FALSE(copy.exists());
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), IsEmpty());
    EXPECT_EQ(m_settings.getInt("autoupdate_attempt_count"), 0);
}

TEST_F(Upgrade, runsNothingThatWasChanged) {
    const std::string installer = m_installers.make("setup.run");
    std::fstream(installer, std::ios::in | std::ios::out).seekp(5000) << "x";
    m_appliance.on("needsUpdate", {"install " + installer, "close"});
    EXPECT_THAT(upgrade(), AllOf(StartsWith("status 4 "), EndsWith("(2gws)")));
    EXPECT_EQ(m_installers.told(500ms), "");
    EXPECT_FALSE(CPath::existsPath(m_settings.getValue("autoupdate_installer")));
}

TEST_F(Upgrade, worksAfterADownloadThatFailed) {
    const std::string install = "install " + m_installers.make("setup.run");
    m_appliance.once("needsUpdate", {install + " length=70000", "cut"});
    EXPECT_THAT(upgrade(), StartsWith("status 4 "));
    m_appliance.on("needsUpdate", {install, "close"});
    {
        const host::FileSizeLimit limit(50'000);
        EXPECT_THAT(upgrade(true), StartsWith("status 4 "));
    }
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), IsEmpty());
    EXPECT_EQ(m_installers.told(0ms), "");
    EXPECT_EQ(upgrade(true), "status 3 ");
    EXPECT_NE(m_installers.told(), "");
}

TEST_F(Upgrade, asksAnOlderApplianceInItsOwnWay) {
    m_appliance.on("asksForBuild", {"answer 101", "line 25.0.9;r2;d2;"});
    m_appliance.on(
        "needsUpdate",
        {"install " + m_installers.make("setup.run") + R"( args='["a", "", "b"]')", "close"});
    EXPECT_EQ(upgrade(), "status 3 ");
    EXPECT_THAT(m_installers.told(), StartsWith("a\nb\n/U\n"));
    EXPECT_EQ(m_appliance.wait("needsUpdate")["platform"], "winNT-64");
}

TEST_F(Upgrade, believesNothingAbsurd) {
    const auto reply = [](const std::string& name, const std::string& size) {
        return R"({"filename":")" + name + R"(","filesize":)" + size +
               R"(,"args":[],"execution_behavior":0})";
    };
    const struct {
        const char* build;
        std::string answer;
        const char* reason;
    } cases[] = {
        {"25.1", reply("../setup.run", "1"), "bad upgrade filename provided"},
        {"25.1", reply("a\\\\b", "1"), "bad upgrade filename provided"},
        {"25.1", reply("..", "1"), "bad upgrade filename provided"},
        {"25.1", reply("a\\u0001b", "1"), "bad upgrade filename provided"},
        {"25.1", reply("a", "-1"), "bad filesize"},
        {"25.1", reply("a", "2147483648"), "bad filesize"},
        {"25.1", reply("a", "1e99"), "type_error"},
        {"25.1", "[", "parse error"},
        {"25.1", reply("a", "0") + "\nwhat?", "(2gws)"},
        {"25.1", reply("a", "0") + "\nnot modified", "no cached file"},
        {"25.1", reply("a", "0"), "(1.1gws)"},
        {"25.0.9", "a:b\n1\n\ndata follows", "bad upgrade filename provided"},
        {"25.0.9", "a\n0\n\ndata follows", "bad filesize"},
        {"25.0.9", "a", "(0.5gws)"},
        {"@Busy", "", "exception during upgrade: @"},
        {"", "", "(2hc)"},
    };
    for (const auto& [build, answer, reason] : cases) {
        m_appliance.on("asksForBuild", {"answer 101", std::string("line '") + build + ";r9;d9;'"});
        if (!*build)
            m_appliance.on("asksForBuild", {"answer 101", "close"});
        m_appliance.on("needsUpdate", {nlohmann::json{{"line", answer}}.dump(), "close"});
        EXPECT_THAT(upgrade(true), AllOf(StartsWith("status 4 "), testing::HasSubstr(reason)));
    }
    m_appliance.on("asksForBuild", {"answer 503"});
    EXPECT_EQ(upgrade(), "status 4 failed to connect to appliance");
}

TEST_F(Upgrade, waitsForAnotherOrderWhenTheMachineHasOnlyJustStarted) {
    m_machine.set({{"uptime", 300}});
    setRunningAsService(true);
    {
        const harlen::HarlenClientUpgradeThread thread(
            m_agent, m_events, "tolvane support desk harlen client upgrade", false);
        EXPECT_EQ(m_agent.next(), "status 2 ");
        EXPECT_EQ(m_agent.next({1s}), "");
        EXPECT_FALSE(thread.isInstalling());
        host::shiftClocks(300s, 300s);
        EXPECT_THAT(m_agent.next(), EndsWith("upgrade attempted too soon after boot"));
        EXPECT_EQ(m_settings.getInt("autoupdate_attempt_count"), 1);
    }
    m_machine.set({{"uptime", 1}});
    m_settings.setValue("build_revision", "r2");
    EXPECT_EQ(upgrade(), "status 3 ") << "there is nothing to wait for";
    setRunningAsService(false);
}

TEST_F(Upgrade, ofAPassiveAgentWaitsUntilTheMachineHasStarted) {
    m_agent.settings().setConnectionType(HarlenClientConnectionType::Passive);
    m_appliance.on("needsUpdate", {"install " + m_installers.make("setup.run"), "close"});
    m_machine.set({{"uptime", 300}});
    setRunningAsService(true);
    const harlen::HarlenClientUpgradeThread thread(
        m_agent, m_events, "tolvane support desk harlen client upgrade", false);
    EXPECT_EQ(m_agent.next(), "status 2 ");
    EXPECT_EQ(m_agent.next({1s}), "");
    EXPECT_EQ(m_settings.getInt("autoupdate_attempt_count"), 0);
    m_machine.set({{"uptime", 600}});
    host::shiftClocks(300s, 300s);
    EXPECT_THAT(m_agent.next(), StartsWith("aboutToUpgrade"));
    EXPECT_NE(m_installers.told(), "");
    setRunningAsService(false);
}

// A program that upgrades itself in its own way.
class OtherUpdater : public CAutoUpdaterClient {
public:
    using CAutoUpdaterClient::CAutoUpdaterClient;

    bool softwareUpdateProgress(const std::string& host, int64_t bytes, bool isStarting) override {
        CAutoUpdaterClient::softwareUpdateProgress(host, bytes, isStarting);
        return bytes < cancelAt || isStarting;
    }
    void executeUpdateFile(const FennorVersion& /*version*/, Installer& installer) override {
        left = installer.file;
        throw IgnoringUpdateExecution();
    }

    int64_t cancelAt = 1'000'000;
    CPath left;
};

TEST_F(Upgrade, goesAsTheUpdaterWants) {
    const std::string installer = m_installers.make("setup.run");
    const int size = int(std::filesystem::file_size(installer));
    m_appliance.on("needsUpdate", {"install " + installer, "close"});
    const auto perform = [&](CAutoUpdaterClient* updater) {
        const auto connection = m_agent.connectionFactory().connectApp(
            "tolvane support desk harlen client upgrade", {});
        std::atomic<bool> isInstalling = false;
        performAutoUpdateProtocol(updater, *connection.socket, readWantedBuild(*connection.socket),
                                  isInstalling);
    };
    OtherUpdater updater(m_settings);
    std::vector<int> progress;
    updater.eventProgress.connect(&m_slots,
                                  [&](const std::string& host, int bytes, bool isStarting) {
                                      EXPECT_NE(host, "");
                                      EXPECT_EQ(isStarting, progress.empty());
                                      progress.push_back(bytes);
                                  });
    perform(&updater);
    EXPECT_EQ(progress.front(), size);
    EXPECT_TRUE(std::ranges::is_sorted(progress.begin() + 1, progress.end()));
    EXPECT_EQ(progress.back(), size);
    EXPECT_TRUE(updater.left.exists());

    updater.clearAutoUpdateState();
    updater.cancelAt = 0;
    progress.clear();
    try {
        perform(&updater);
        ADD_FAILURE();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "The software update was canceled.");
    }
    EXPECT_EQ(updater.autoUpdateDelayTimestamp(), 0);
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), IsEmpty());

    m_appliance.on("needsUpdate", {"close"});
    try {
        perform(&updater);
        ADD_FAILURE();
    } catch (const CAutoUpdaterClient::ManualUpdateException& error) {
        EXPECT_EQ(error.host + ":" + std::to_string(m_appliance.port()), m_appliance.host());
        EXPECT_THAT(error.message, EndsWith("gws)"));
    }

    perform(nullptr);
    m_appliance.wait("good");
}

TEST_F(Upgrade, endsAtOnceWhenAskedTo) {
    m_appliance.on("asksForBuild", {"answer 101"});
    auto thread = std::make_unique<harlen::HarlenClientUpgradeThread>(
        m_agent, m_events, "tolvane support desk harlen client upgrade", false);
    m_appliance.wait("asksForBuild");
    const auto start = std::chrono::steady_clock::now();
    thread.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
    EXPECT_EQ(m_agent.next(), "status 2 ");
    EXPECT_EQ(m_agent.next({0ms}), "") << "another takes its place";
}

}  // namespace
