#include "host/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "host/root.h"
#include "host/testing.h"
#include "host/user.h"

using namespace host;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

pid_t inChild(const std::function<void()>& body) {
    const pid_t child = fork();
    if (child == 0) {
        body();
        _exit(0);
    }
    return child;
}

}  // namespace

class Files : public testing::Test {
protected:
    TestHost m_machine;
    const std::string m_path = m_machine.path() + "settings";
};

TEST_F(Files, AreWholeWhenTheirWriterIsKilled) {
    const std::string contents[] = {std::string(300'000, 'a'), std::string(500'000, 'b')};
    ASSERT_EQ(replaceFile(m_path, contents[0]), 0u);
    for (int round = 0; round < 20; ++round) {
        const pid_t writer = inChild([&] {
            for (int i = 0;; ++i)
                replaceFile(m_path, contents[i % 2]);
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(round));
        const auto during = readFile(m_path);
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        for (const auto& text : {during, readFile(m_path)}) {
            ASSERT_TRUE(text);
            EXPECT_TRUE(*text == contents[0] || *text == contents[1]) << text->size();
        }
    }
}

TEST_F(Files, LeaveNoTracesOfKilledWriters) {
    const fs::path folder = m_machine.path() + "folder";
    fs::create_directory(folder);
    const std::string path = folder / "settings";
    for (int round = 0; round < 200; ++round) {
        const pid_t writer = inChild([&] {
            while (true)
                replaceFile(path, "x");
        });
        std::this_thread::sleep_for(std::chrono::microseconds(2000 + 10 * round));
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
    }
    ASSERT_EQ(replaceFile(path, "x"), 0u);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
}

TEST_F(Files, LoseNoChangeOfProcessesThatLock) {
    constexpr int processes = 4;
    constexpr int changes = 25;
    ASSERT_EQ(replaceFile(m_path, ""), 0u);
    std::vector<pid_t> children;
    for (int i = 0; i < processes; ++i) {
        children.push_back(inChild([&] {
            for (int change = 0; change < changes; ++change) {
                const auto lock = FileLock::take(m_path + ".lock", {});
                replaceFile(m_path, *readFile(m_path) + ".");
            }
        }));
    }
    for (const pid_t child : children)
        waitpid(child, nullptr, 0);
    EXPECT_EQ(readFile(m_path)->size(), size_t(processes * changes));
}

TEST_F(Files, KeepModeAndOwner) {
    ASSERT_EQ(replaceFile(m_path, "secret", AccessRule::ownerOnly()), 0u);
    const uid_t owner = geteuid() == 0 ? 12345 : geteuid();
    ASSERT_EQ(chown(m_path.c_str(), owner, -1), 0);
    ASSERT_EQ(replaceFile(m_path, "new secret"), 0u);
    struct stat status;
    ASSERT_EQ(stat(m_path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_EQ(status.st_uid, owner);

    EXPECT_EQ(replaceFile(m_machine.path() + "none/settings", "x"), Error::NotFound);
    EXPECT_EQ(std::distance(fs::directory_iterator(m_machine.path()), {}), 2) << "litter";
}

TEST_F(Files, ChangeBehindLinksOfTheirOwner) {
    const std::string file = m_machine.path() + "file", link = m_machine.path() + "link";
    ASSERT_EQ(replaceFile(file, "old", AccessRule::ownerOnly()), 0u);
    fs::create_symlink("link", m_path);
    fs::create_symlink(file, link);
    ASSERT_EQ(replaceFile(m_path, "new"), 0u);
    EXPECT_EQ(*readFile(file), "new");
    EXPECT_TRUE(fs::is_symlink(m_path) && fs::is_symlink(link));

    if (geteuid() != 0)
        return;
    ASSERT_EQ(lchown(link.c_str(), 12345, 12345), 0);
    ASSERT_EQ(replaceFile(m_path, "other"), 0u);
    EXPECT_EQ(*readFile(file), "new");
    EXPECT_EQ(*readFile(link), "other");
    struct stat status;
    ASSERT_EQ(lstat(link.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode, S_IFREG | 0600u);
}

// To open a device can be enough to start it.
TEST_F(Files, AreOnlyOpenedWhenTheyAreFiles) {
    ASSERT_EQ(replaceFile(m_path, "x"), 0u);
    const std::string device = m_machine.path() + "device";
    ASSERT_EQ(mkfifo(device.c_str(), 0600), 0);
    const Descriptor news(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    inotify_add_watch(news.get(), device.c_str(), IN_OPEN);
    EXPECT_EQ(readFile(device).code(), Error::BadParameter);
    inotify_event event;
    EXPECT_LT(read(news.get(), &event, sizeof event), 0);

    fs::create_symlink(m_path, device + "-link");
    EXPECT_EQ(*readFile(device + "-link"), "x");
    EXPECT_EQ(readFile(device + "-link", O_NOFOLLOW).code(), Error::BadParameter);
}

// There he can keep whoever looks for ever.
TEST_F(Files, AreNotLookedForInAUsersOwnViewOfTheDisks) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    const std::string path = "/proc/" + std::to_string(getpid()) + "/root/etc/passwd";
    EXPECT_TRUE(readFile(path));
    const ActingAs acting(userOf(1));
    EXPECT_TRUE(std::ifstream(path).is_open());
    EXPECT_FALSE(readFile(path));
    EXPECT_TRUE(readFile("/etc/passwd"));
}

TEST_F(Files, GiveNobodyMoreRights) {
    ASSERT_EQ(replaceFile(m_path, "secret", AccessRule::ownerOnly()), 0u);
    // The owner may read and write, user 7 read; the group and others nothing.
    const unsigned char rights[] = {2,    0, 0, 0,                          //
                                    1,    0, 6, 0, 0xFF, 0xFF, 0xFF, 0xFF,  //
                                    2,    0, 4, 0, 7,    0,    0,    0,     //
                                    4,    0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF,  //
                                    0x10, 0, 4, 0, 0xFF, 0xFF, 0xFF, 0xFF,  //
                                    0x20, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF};
    const char* const list = "system.posix_acl_access";
    if (setxattr(m_path.c_str(), list, rights, sizeof rights, 0) != 0)
        GTEST_SKIP() << "no such rights here";
    ASSERT_EQ(replaceFile(m_path, "new secret"), 0u);
    unsigned char kept[sizeof rights] = {};
    EXPECT_EQ(getxattr(m_path.c_str(), list, kept, sizeof kept), ssize_t(sizeof kept));
    EXPECT_TRUE(std::ranges::equal(kept, rights));

    // What the folder has for new files isn't for this one.
    const std::string plain = m_machine.path() + "plain";
    ASSERT_EQ(replaceFile(plain, "secret"), 0u);
    ASSERT_EQ(chmod(plain.c_str(), 0640), 0);
    ASSERT_EQ(
        setxattr(m_machine.path().c_str(), "system.posix_acl_default", rights, sizeof rights, 0),
        0);
    ASSERT_EQ(replaceFile(plain, "new secret"), 0u);
    EXPECT_LT(getxattr(plain.c_str(), list, kept, sizeof kept), 0);
}

TEST_F(Files, LockEndsWithItsHolder) {
    std::optional<Result<FileLock>> lock = FileLock::take(m_path, Wait{0ms});
    ASSERT_TRUE(*lock);
    EXPECT_EQ(FileLock::take(m_path, Wait{20ms}).code(), Error::TimedOut);
    const AbortFlag abort = true;
    EXPECT_EQ(FileLock::take(m_path, Wait{.abort = &abort}).code(), Error::Cancelled);
    lock.reset();

    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t holder = inChild([&] {
        const auto held = FileLock::take(m_path, Wait{0ms});
        if (write(ready[1], "", 1) == 1)
            pause();
    });
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    EXPECT_EQ(FileLock::take(m_path, Wait{0ms}).code(), Error::TimedOut);
    kill(holder, SIGKILL);
    waitpid(holder, nullptr, 0);
    EXPECT_TRUE(FileLock::take(m_path, Wait{0ms}));
}

TEST_F(Files, FoldersOfTheUser) {
    EXPECT_EQ(folder(Folder::Configuration), "/");
    m_machine.system("/etc/harlen/x", "");
    EXPECT_EQ(folder(Folder::Configuration), m_machine.path() + "system/etc/harlen/");
    EXPECT_TRUE(fs::is_directory(folder(Folder::Temp)));
    EXPECT_TRUE(fs::is_directory(folder(Folder::CommonData)));

    if (geteuid() != 0)
        return;
    User user = currentUser();
    user.home = m_machine.path() + "home";
    fs::create_directories(user.home + "/.config");
    const ActingAs acting(user);
    EXPECT_EQ(folder(Folder::Desktop), user.home + "/Desktop/");
    ASSERT_EQ(replaceFile(user.home + "/.config/user-dirs.dirs",
                          "# comment\nXDG_DESKTOP_DIR=\"$HOME/Schreibtisch\"\n"),
              0u);
    EXPECT_EQ(folder(Folder::Desktop), user.home + "/Schreibtisch/");
}
