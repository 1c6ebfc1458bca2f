#include <gmock/gmock.h>

#include "agent/button/shortcuts.h"
#include "app/testing.h"

using testing::HasSubstr;

namespace fs = std::filesystem;

namespace {

TEST_F(Installation, letsLinksStartSessions) {
    m_site.set("COMPANY", "Site_One");
    m_site.install(path("agent"));
    setenv("XDG_DATA_HOME", path("home").c_str(), 1);
    fs::create_directories(path("data/tmp/job"));  // which runs, also during an upgrade

    const std::string handler = "applications/harlen-url-harlen-site-one.desktop";
    const std::string ofAll = "system/usr/share/" + handler, ofUser = "home/" + handler;
    const auto command =
        HasSubstr("\nExec=" + path("agent/harlen-client") + " --launch-session %u\n");

    EXPECT_EQ(run({"--installer-user-setup"}).exitCode, 0);
    EXPECT_THAT(read(ofUser), command);
    EXPECT_FALSE(fs::exists(path(ofAll)));

    EXPECT_EQ(run({"--installer-system-setup"}).exitCode, 0);
    EXPECT_THAT(read(ofAll), command);
    EXPECT_TRUE(fs::exists(path("data/tmp/job")));

    CINIFileConfigDB settings(path("data/secure/settings.ini"));
    settings.setValue("deployment_id", "4711", "callback_button");
    settings.setValue("profile_icon_file", "icon.png", "callback_button");
    write("data/icon.png", "");
    EXPECT_EQ(run({"--installer-system-cleanup"}).exitCode, 0);
    EXPECT_FALSE(fs::exists(path(ofAll)));
    EXPECT_TRUE(fs::exists(path(ofUser)));
    EXPECT_TRUE(fs::is_empty(path("data/tmp")));
    EXPECT_FALSE(fs::exists(path("data/icon.png"))) << "the callback button has gone, too";
    EXPECT_EQ(run({"--installer-user-cleanup"}).exitCode, 0);
    EXPECT_FALSE(fs::exists(path(ofUser)));
    unsetenv("XDG_DATA_HOME");
}

TEST_F(Installation, renewsTheCallbackButton) {
    m_site.install(path("agent"));
    CINIFileConfigDB settings(path("data/secure/settings.ini"));
    settings.setValue("deployment_id", "4711", "callback_button");
    const harlen::ButtonShortcuts old{"Help", "", {"old"}, {{false, true, {}}, {true, true, {}}}};
    old.create(*settings.openSection(R"(callback_button\app\4711)"));
    const std::string menu = "system/usr/share/applications/harlen-Help.desktop";
    fs::remove(path(menu));

    EXPECT_EQ(run({"--installer-system-setup"}).exitCode, 0);
    EXPECT_THAT(read("desktop/harlen-Help.desktop"),
                HasSubstr("\nExec=" + path("agent/harlen-client") + " --callback-button 4711\n"));
    EXPECT_FALSE(fs::exists(path(menu))) << "somebody has deleted it";
}

}  // namespace
