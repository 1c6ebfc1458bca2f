#include "agent/update/upgrade_thread.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "agent/common/testing.h"
#include "agent/update/updater_client.h"
#include "config/site_settings.h"
#include "host/clock.h"
#include "host/test_certificates.h"
#include "peers/appliance.h"
#include "platform/folders.h"

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

class Upgrade : public testing::Test {
protected:
    Upgrade() {
        setSiteSetting("HOSTS", m_appliance.host());
        setSiteSetting("BRAND_CNAME", "brand");
        setSiteSetting("ACCEPT_CODE_SIGNING_CERT_SUBJECTS", "/O=Org;");
        setupAppDataDir(path("data"));
        m_certificates.make("publisher", "/O=Org", {"extendedKeyUsage=codeSigning"});
        std::filesystem::create_directories(path("trust/publishers"));
        std::filesystem::copy(m_certificates.pem("publisher"), path("trust/publishers"));

        setRevision("r1");
        m_appliance.on("asksForBuild", {"answer 101", "line 25.1;r2;d2;|winNT-64=r2"});
        m_events.eventUpgradeStatus.connect(
            &m_slots, [this](harlen::HarlenClientUpgradeStatus status, const std::string& reason) {
                m_agent.note("status " + std::to_string(int(status)) + " " + reason);
            });
    }
    ~Upgrade() override { clearSiteSettings(); }

    std::string path(const std::string& name) const { return m_machine.path() + name; }
    void setRevision(const std::string& revision) {
        AConfigDB& settings = m_agent.settings().db();
        settings.setValue("build_version", "25.1");
        settings.setValue("build_revision", revision);
        settings.setValue("build_date", "d1");
    }

    // A program that tells its arguments to the test.
    void makeInstaller(const std::string& name) const {
        std::ofstream(path(name)) << "#!/bin/sh\nprintf '%s\\n' \"$@\" >" << path("part") << "\nmv "
                                  << path("part") << " " << path("arguments") << "\nexit 0\n";
        m_certificates.signInstaller(path(name), "publisher");
    }
    std::string install(const std::string& name, const std::string& more = {}) const {
        return "install " + path(name) + " " + more;
    }
    // What the installer was told; empty when it doesn't run.
    std::string arguments(std::chrono::milliseconds patience = 1min) const {
        host::waitUntil({{patience}}, [&](auto slice) {
            std::this_thread::sleep_for(std::min<std::chrono::milliseconds>(slice, 10ms));
            return CPath(path("arguments")).exists();
        });
        std::ostringstream text;
        text << std::ifstream(path("arguments")).rdbuf();
        std::filesystem::remove(path("arguments"));
        return text.str();
    }

    // Tells how it ended.
    std::string upgrade(bool reset = false) {
        harlen::HarlenClientUpgradeThread thread(
            m_agent, m_events, "tolvane support desk harlen client upgrade", reset);
        EXPECT_EQ(m_agent.next(), "status 2 ");
        std::string note;
        while (!(note = m_agent.next()).starts_with("status"))
            m_asked.push_back(note);
        return note;
    }

    const host::TestHost m_machine;
    peers::Appliance m_appliance{m_machine};
    const host::TestCertificates m_certificates{m_machine};
    harlen::TestAgent m_agent{m_machine};
    std::vector<std::string> m_asked;
    harlen::HarlenClientEvents m_events;
    signals::has_slots m_slots;
};

TEST_F(Upgrade, fetchesAnInstallerAndRunsIt) {
    CAutoUpdaterClient(m_agent.settings().db()).setUpdateToken("T1");
    makeInstaller("setup.run");
    m_appliance.on("needsUpdate", {install("setup.run", R"(args='["a b", "c"]')"), "close"});
    EXPECT_EQ(upgrade(), "status 3 ");
    EXPECT_EQ(arguments(), "a b\nc\n/U\n" + CEnvironment::GetExeDir().path() + "\n");
    EXPECT_THAT(m_asked, testing::ElementsAre("aboutToUpgrade 25.1;r2;d2;", "terminateForUpgrade"));
    const auto request = m_appliance.wait("needsUpdate");
    EXPECT_EQ(request["update_token"], "T1");
    EXPECT_FALSE(request.contains("cached_hash"));

    // The agent still runs the old build: something went wrong.
    EXPECT_THAT(upgrade(), EndsWith("(1gws)"));
    m_appliance.wait("leaving");
    host::shiftClocks(61s, 61s);
    EXPECT_EQ(upgrade(), "status 3 ");
    EXPECT_TRUE(m_appliance.wait("needsUpdate").contains("cached_hash"));
    EXPECT_THAT(arguments(), StartsWith("a b\n"));

    const CPath copy = m_agent.settings().db().getValue("autoupdate_installer");
    EXPECT_TRUE(copy.exists());
    setRevision("r2");
    EXPECT_EQ(upgrade(), "status 3 ");
    m_appliance.wait("good");
    EXPECT_FALSE(copy.exists());
    EXPECT_THAT(CPath::listEntries(CEnvironment::GetCacheDir()), IsEmpty());
    EXPECT_EQ(m_agent.settings().db().getInt("autoupdate_attempt_count"), 0);
}

}  // namespace
