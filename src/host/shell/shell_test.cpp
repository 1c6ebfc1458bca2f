#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "host/shell/browser.h"
#include "host/shell/shortcuts.h"
#include "host/shell/task.h"
#include "host/testing.h"
#include "host/user.h"

using namespace std::literals;
using host::Error;
using testing::ElementsAre;
namespace fs = std::filesystem;

namespace {

const std::string mayCopyScreen = "X-KDE-DBUS-Restricted-Interfaces=org.kde.KWin.ScreenShot2\n";

class Shell : public testing::Test {
protected:
    Shell() {
        setenv("XDG_DATA_HOME", path("data").c_str(), 1);
        setenv("PATH", (path("bin") + ":/bin:/usr/bin").c_str(), 1);
        fs::create_directory(path("bin"));
    }

    std::string path(const std::string& name) const { return m_machine.path() + name; }
    std::string read(const std::string& name) const { return host::contentOf(path(name)); }
    // A program that writes its arguments to the file "told".
    std::string tellingProgram(const std::string& name) const {
        std::ofstream(path(name)) << "#!/bin/sh\nprintf '%s.' \"$@\" >" << path("new")
                                  << "\n/bin/mv " << path("new") << " " << path("told") << "\n";
        fs::permissions(path(name), fs::perms(0755));
        return path(name);
    }
    std::string told() const {
        for (int i = 0; i < 3000 && !fs::exists(path("told")); ++i)
            std::this_thread::sleep_for(10ms);
        const std::string text = read("told");
        fs::remove(path("told"));
        return text;
    }

    host::TestHost m_machine;
};

TEST_F(Shell, shortcutsCantSayMoreThanTheyShould) {
    const host::ShortcutPlace desktop{true, true, {}}, menu;
    EXPECT_EQ(host::createShortcut("Help\nExec=evil", "/a b.png",
                                   {"/a b", "50% \"x\" \\", "", "--c=/d_1:ü"}, desktop),
              0u);
    EXPECT_EQ(read("desktop/harlen-Help\nExec=evil.desktop"),
              "[Desktop Entry]\nType=Application\nName=Help\\nExec=evil\nIcon=/a b.png\n"
              "Categories=Network;RemoteAccess;\n"
              "Exec=\"/a b\" \"50%% \\\\\"x\\\\\" \\\\\\\\\" \"\" --c=/d_1:ü\n" +
                  mayCopyScreen);
    EXPECT_EQ(access(path("desktop/harlen-Help\nExec=evil.desktop").c_str(), X_OK), 0);
    EXPECT_EQ(host::removeShortcut("Help\nExec=evil", desktop), 0u);
    EXPECT_TRUE(fs::is_empty(path("desktop")));

    for (const std::string_view title : {""sv, "."sv, ".."sv, "../x"sv, "a\\b"sv, "a\0b"sv}) {
        EXPECT_EQ(host::createShortcut(title, "", {"/a"}, menu), Error::BadName) << title;
        EXPECT_EQ(host::removeShortcut(title, menu), Error::BadName) << title;
    }
    EXPECT_EQ(host::createShortcut("x", "", {"/a"}, {false, false, "../.."}), Error::BadName);
    EXPECT_EQ(host::createShortcut("x", "", {"/a"}, {false, false, "Vendor"}), 0u);
    EXPECT_TRUE(fs::exists(path("data/applications/Vendor/harlen-x.desktop")));
}

TEST_F(Shell, shortcutsLeaveThoseOfOthersAlone) {
    const host::ShortcutPlace menu;
    const std::string others = path("data/applications/Help.desktop");
    fs::create_directories(path("data/applications"));
    std::ofstream(others) << "[Desktop Entry]\nExec=\"/company/help\"\n";
    EXPECT_EQ(host::createShortcut("Help", "", {"/a"}, menu), 0u);
    EXPECT_EQ(host::removeShortcut("Help", menu), 0u);
    EXPECT_EQ(host::removeShortcut("Help", menu), Error::NotFound);
    EXPECT_TRUE(fs::exists(others));

    // As earlier versions named ours.
    std::ofstream(others) << "[Desktop Entry]\nExec=\""
                          << fs::read_symlink("/proc/self/exe").string()
                          << "\" \"--callback-button\"\n";
    EXPECT_EQ(host::removeShortcut("Help", menu), 0u);
    EXPECT_FALSE(fs::exists(others));
}

TEST_F(Shell, whatIsOnTheDesktopOfAllUsersIsOnEachOnes) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act for a user with a home of the test's";
    const host::User user{1234, 1234, "lea", path("home"), "/bin/sh"};
    fs::create_directories(path("home/Desktop"));
    for (const char* folder : {"home", "home/Desktop"})
        ASSERT_EQ(chown(path(folder).c_str(), user.uid, user.gid), 0);
    std::ofstream(path("home/Desktop/harlen-Mine.desktop")) << "mine";

    const host::ShortcutPlace desktop{true, true, {}};
    for (const char* title : {"Help", "Mine"})
        EXPECT_EQ(host::createShortcut(title, "", {"/a"}, desktop), 0u);
    const auto follow = [&] {
        const host::ActingAs lea(user);
        host::followSharedDesktop();
    };
    std::ofstream(path("bin/gio")) << "#!/bin/sh\necho $* >>" << path("marks") << "\n";
    fs::permissions(path("bin/gio"), fs::perms(0755));
    follow();
    EXPECT_EQ(read("home/Desktop/harlen-Help.desktop"), read("desktop/harlen-Help.desktop"));
    std::string marks;
    for (const char* entry :
         {"desktop/harlen-Help.desktop ", "home/Desktop/harlen-Help.desktop "}) {
        const std::string mark = "set -t string " + path(entry) + "metadata::";
        marks += mark + "xfce-exe-checksum [0-9a-f]{64}\n" + mark + "trust true\n" + mark +
                 "trusted true\n";
    }
    EXPECT_THAT(read("marks"), testing::MatchesRegex(marks));
    EXPECT_EQ(read("home/Desktop/harlen-Mine.desktop"), "mine");

    fs::remove_all(path("desktop"));
    follow();
    EXPECT_FALSE(fs::is_symlink(path("home/Desktop/harlen-Help.desktop")));
    EXPECT_EQ(read("home/Desktop/harlen-Mine.desktop"), "mine");
}

TEST_F(Shell, linksAreOpenedByWhoRegisteredTheirScheme) {
    tellingProgram("bin/update-desktop-database");
    EXPECT_EQ(host::registerUrlScheme("harlen-site", "Remote Support",
                                      {"/agent", "--launch-session"}, true),
              0u);
    EXPECT_EQ(told(), path("system/usr/share/applications/."));
    const std::string file = "system/usr/share/applications/harlen-url-harlen-site.desktop";
    EXPECT_EQ(read(file),
              "[Desktop Entry]\nType=Application\nName=Remote Support\nNoDisplay=true\n"
              "MimeType=x-scheme-handler/harlen-site;\nExec=/agent --launch-session %u\n" +
                  mayCopyScreen);
    EXPECT_EQ(host::removeUrlScheme("harlen-site", true), 0u);
    EXPECT_FALSE(fs::exists(path(file)));
    EXPECT_EQ(host::registerUrlScheme("../x", "", {"/agent"}, false), Error::BadName);
}

TEST_F(Shell, programsStartAndTheRestIsOpened) {
    const std::string program = tellingProgram("program");
    EXPECT_TRUE(host::openTarget(program, {"a b", "c"}));
    EXPECT_EQ(told(), "a b.c.");

    setenv("PATH", path("bin").c_str(), 1);  // desktops have an xdg-open
    std::ofstream(path("-document"));
    fs::current_path(m_machine.path());
    EXPECT_EQ(host::openTarget("-document").code(), Error::NoProgramForTarget);
    tellingProgram("bin/xdg-open");
    EXPECT_TRUE(host::openTarget("-document"));
    EXPECT_EQ(told(), path("-document."));
    EXPECT_TRUE(host::openTarget("https://example.test/a b"));
    EXPECT_EQ(told(), "https://example.test/a b.");
    EXPECT_EQ(host::openTarget("--version").code(), Error::NotFound);
    fs::current_path("/");
}

TEST_F(Shell, opensLinksWithTheBrowserThatTheUserHasChosen) {
    std::ofstream(path("bin/xdg-mime")) << "#!/bin/sh\n[ \"$*\" != 'query default "
                                           "x-scheme-handler/https' ] || echo web.desktop\n";
    fs::permissions(path("bin/xdg-mime"), fs::perms(0755));
    m_machine.system("/usr/share/applications/web.desktop",
                     "[Desktop Entry]\nName=Web\nExec=\"/opt/my web\" --name=100%% %i @@u %u @@\n"
                     "[Desktop Action new]\nExec=other\n");
    EXPECT_THAT(host::browserCommand("HTTPS://a.test/?b c"),
                ElementsAre("/opt/my web", "--name=100%", "@@u", "HTTPS://a.test/?b c", "@@"));
    EXPECT_THAT(host::browserCommand("ftp://a.test/"), ElementsAre());

    m_machine.system("/usr/bin/x-www-browser", "");
    fs::permissions(path("system/usr/bin/x-www-browser"), fs::perms(0755));
    EXPECT_THAT(host::browserCommand("ftp://a.test/"),
                ElementsAre(path("system/usr/bin/x-www-browser"), "ftp://a.test/"));
}

TEST_F(Shell, tasksRunInTheirUsersSession) {
    m_machine.set({{"sessions", {{{"id", 2}, {"user", host::userOf(geteuid()).name}}}},
                   {"fail", {{"task.put_Priority", "0x80070057"}}}});
    host::Task task;
    EXPECT_EQ(task.set("Priority", "5"), 0x80070057u);
    task.set("Path", tellingProgram("program"));
    task.set("Arguments", "\"a b\" c");
    EXPECT_EQ(task.start(), host::asResult(Error::NobodyLoggedOn));
    task.set("UserId", host::userId(geteuid()));
    EXPECT_EQ(task.start(), 0u);
    EXPECT_EQ(told(), "a b.c.");
    task.set("Path", "/missing");
    EXPECT_EQ(task.start(), host::asResult(Error::NotFound));
}

}  // namespace
