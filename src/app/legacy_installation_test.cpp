#include "app/legacy_installation.h"

#include <gmock/gmock.h>

#include <iostream>

#include "agent/update/installation.h"
#include "app/run.h"
#include "app/testing.h"
#include "platform/folders.h"

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// --- This program as the agent, about to upgrade itself to the build VERSION

int beAgent() {
    setupAppDataDir(getenv("HARLEN_HOST_ROOT") + std::string("data"));
    const TestSite site{{"WWWHOST", "www.example"}, {"DOVOVI_CLIENT_CNAME", "client"}};
    legacyInstallDir() = "of a failed downgrade";
    installer_about_to_upgrade({getenv("VERSION"), "r", "d"});
    std::cout << legacyInstallDir();
    ev::RunnableContext service;
    try {
        installer_terminate_for_upgrade(service);
    } catch (const std::runtime_error&) {
        try {
            service.exec();
        } catch (const dharl::Uninstall& why) {
            return why.sendFarewell ? 1 : 26;
        }
    }
    return 17;
}

// --- And as its test

constexpr auto legacySettings =
    "[Harlen]\nauthKey=OLD\nis_service=1\nother=x\n[Harlen\\ActiveReconnect]\ndelay=5\n"
    "[Proxy]\nhost=proxy\n";

class LegacyInstallation : public Installation {
protected:
    LegacyInstallation() {
        m_site.set("WWWHOST", "www.example");
        m_site.install(path("agent"));
        setenv("XDG_DATA_HOME", path("home").c_str(), 1);
        std::filesystem::create_directories(path("old client/sub"));
        write("old client/settings.ini", legacySettings);
    }
    ~LegacyInstallation() override { unsetenv("XDG_DATA_HOME"); }

    void import() const {
        EXPECT_EQ(run({"--installer-user-setup", "--nsis-upgrade", path("old client")}).exitCode,
                  0);
    }
    std::string setting(const std::string& key, const std::string& section = {}) const {
        return CINIFileConfigDB(path("data/secure/settings.ini")).getValue(key, {}, section);
    }
};

TEST_F(LegacyInstallation, leavesItsSettingsToTheAgent) {
    EXPECT_EQ(run({"--installer-user-setup", "--nsis-upgrade"}).exitCode, 0);
    EXPECT_EQ(setting("nsis_install_path", "nsis"), "");

    import();
    EXPECT_EQ(setting("authKey"), "OLD");
    EXPECT_EQ(setting("is_service"), "1");
    EXPECT_EQ(setting("other"), "");
    EXPECT_EQ(setting("delay", "ActiveReconnect"), "5");
    EXPECT_EQ(CINIFileConfigDB(path("data/secure/proxy.ini")).getValue("host", {}, "Proxy"),
              "proxy");

    // A second time there may be nothing left to import.
    std::filesystem::remove(path("old client/settings.ini"));
    CINIFileConfigDB(path("data/secure/settings.ini")).setValue("authKey", "NEW");
    import();
    EXPECT_EQ(setting("authKey"), "NEW");
}

TEST_F(LegacyInstallation, isRemovedButForTheAgent) {
    for (const char* folder : {"agent", "sub/deeper"})
        std::filesystem::create_directories(path("old client/") + folder);
    write("old client/agent/3B8C36A7-A937-4B22-A96A-5857B2F22C32", "");
    writeProgram("old client/uninstall.bat",
                 R"(cp "${0%/*}/settings.ini" "${0%/*}/../uninstalled")");
    const auto left = [&] {
        EXPECT_EQ(run({"--uninstall-nsis", path("old client")}).exitCode, 0);
        std::vector<std::string> names;
        for (const CPath& entry : CPath::listEntries(path("old client")))
            names.push_back(entry.getFileName());
        return names;
    };
    EXPECT_EQ(left().size(), 5u) << "it isn't marked as one";
    write("old client/BF13227E-B446-4E12-913E-7E5FBBEE54F6", "");
    EXPECT_THAT(left(), testing::ElementsAre("agent"));
}

class Downgrade : public Installation {
protected:
    explicit Downgrade(const std::string& folder = "agent")
        : Installation(*host::programOf(getpid()), folder) {
        CINIFileConfigDB own(path("data/secure/settings.ini")),
            proxies(path("data/secure/proxy.ini"));
        own.setValue("authKey", "KEY");
        own.setValue("delay", "5", "PassiveReconnect");
        proxies.setValue("host", "proxy", "Proxy");
        write(folder + "/noop.exe", "noop");
    }
    ~Downgrade() override { unsetenv("VERSION"); }

    host::Output upgradeTo(const char* version) const {
        setenv("VERSION", version, 1);
        return run({});
    }
    // It has keys and passwords.
    void expectPrivate(const std::string& file) const {
        EXPECT_EQ(std::filesystem::status(path(file)).permissions(), std::filesystem::perms(0600));
    }
    void expectSettingsIn(const std::string& folder) const {
        CINIFileConfigDB legacy(path(folder + "/settings.ini"));
        EXPECT_EQ(legacy.getValue("authKey", {}, "Harlen"), "KEY");
        EXPECT_EQ(legacy.getValue("delay", {}, "Harlen\\PassiveReconnect"), "5");
        EXPECT_EQ(legacy.getValue("host", {}, "Proxy"), "proxy");
        EXPECT_EQ(legacy.getValue("stale", {}, "Harlen"), "");
        EXPECT_EQ(read(folder + "/client.exe"), "noop");
        expectPrivate(folder + "/settings.ini");
    }
};

TEST_F(Downgrade, concernsOldBuildsOnly) {
    for (const char* version : {"24.3.1", "24.4", "25.1"}) {
        const auto [code, text] = upgradeTo(version);
        EXPECT_EQ(code, 17);
        EXPECT_EQ(text, "");
    }
    for (const char* version : {"24.3.0", "24.3", "23.9.9"})
        EXPECT_EQ(upgradeTo(version).exitCode, 26) << version;
}

TEST_F(Downgrade, keepsWhatTheAgentNeedsForItsRemoval) {
    m_settings.setValue("stale", "1", "Harlen");
    EXPECT_EQ(upgradeTo("24.3.0").text, path("agent/"));
    expectSettingsIn("agent");
    EXPECT_EQ(m_settings.getValue("msi_product_code"), "{A-B}");
}

TEST_F(Downgrade, givesTheOldClientItsSettingsBack) {
    CINIFileConfigDB(path("data/secure/settings.ini"))
        .setValue("nsis_install_path", path("old client"), "nsis");
    write("data/secure/nsis-settings.ini", legacySettings);
    std::filesystem::create_directories(path("old client"));
    EXPECT_EQ(upgradeTo("24.3.0").text, path("old client/"));
    EXPECT_EQ(read("old client/settings.ini"), legacySettings);
    expectPrivate("old client/settings.ini");
}

class DowngradeBelowTheAppliance : public Downgrade {
protected:
    DowngradeBelowTheAppliance() : Downgrade("client/www.example") {}
};

TEST_F(DowngradeBelowTheAppliance, goesToTheFolderAbove) {
    CINIFileConfigDB(path("client/settings.ini")).setValue("stale", "1", "Harlen");
    EXPECT_EQ(upgradeTo("24.3.0").text, path("client/"));
    expectSettingsIn("client");
}

}  // namespace

int main(int count, char** arguments) {
    if (getenv("VERSION"))
        return beAgent();
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
