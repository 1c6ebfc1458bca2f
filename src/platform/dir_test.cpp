#include "platform/dir.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "host/removals.h"
#include "host/testing.h"
#include "platform/dir_enum.h"
#include "platform/file.h"

namespace fs = std::filesystem;
using testing::UnorderedElementsAre;

namespace {

class DirTest : public testing::Test {
protected:
    DirTest() {
        fs::create_directories(m_outside + "sub");
        std::ofstream(m_outside + "sub/kept");
        m_folder.create();
    }

    std::vector<std::string> names() const {
        std::vector<std::string> result;
        for (const auto& entry : fs::directory_iterator(m_folder.path()))
            result.push_back(entry.path().filename());
        return result;
    }

    bool isOutsideIntact() const { return fs::exists(m_outside + "sub/kept"); }

    host::TestHost m_host;
    const std::string m_outside = m_host.path() + "outside/";
    const CDir m_folder = m_host.path() + "folder";
};

int modeOf(const CPath& path) {
    struct stat status = {};
    stat(path.path().c_str(), &status);
    return status.st_mode & 0777;
}

// Root may do everything in any folder. Takes that from the calling thread.
void obeyModes() {
    __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct data[2] = {};
    syscall(SYS_capset, &header, data);
}

}  // namespace

TEST_F(DirTest, createsMissingFoldersWithTheRule) {
    EXPECT_EQ(m_folder.path(), m_host.path() + "folder/");
    const int before = modeOf(m_folder);
    const CDir deep(m_folder / "a\\b");
    EXPECT_EQ(deep.create(FilePerms::ownerOnly()), 0);
    EXPECT_EQ(modeOf(deep), 0700);
    EXPECT_EQ(modeOf(m_folder / "a"), 0700);
    EXPECT_EQ(modeOf(m_folder), before);

    const CDir shared(m_folder / "shared");
    EXPECT_EQ(shared.create(FilePerms("O:SYG:SYD:PAI(A;OICI;FA;;;SY)(A;OICI;GXGR;;;BU)")), 0);
    EXPECT_EQ(modeOf(shared), 0755);
    EXPECT_EQ(shared.create(FilePerms::ownerOnly()), 0);
    EXPECT_EQ(modeOf(shared), 0755) << "the rule of a folder that was there is its own";

    EXPECT_THROW(CDir(m_folder / "bad").create(FilePerms("nonsense")), std::runtime_error);
    EXPECT_FALSE(CPath::existsPath(m_folder / "bad"));
    EXPECT_EQ(CDir(m_outside + "sub/kept/x").create(), EEXIST);
}

TEST_F(DirTest, whatRootMakesIsOpenWhateverTheUmask) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root makes folders for others";
    const mode_t previous = umask(077);
    const CDir deep(m_folder / "a/b");
    EXPECT_EQ(deep.create(), 0);
    umask(previous);
    EXPECT_EQ(modeOf(m_folder / "a"), 0755);
    EXPECT_EQ(modeOf(deep), 0755);
}

TEST_F(DirTest, removesLinksAndNotWhatTheyPointTo) {
    fs::create_directories(m_folder.path() + "a/b");
    fs::create_directory_symlink(m_outside, m_folder.path() + "a/b/link");
    fs::create_directory_symlink(m_outside, m_folder.path() + "link");
    std::ofstream(m_folder.path() + "..\\outside\\sub\\kept");
    std::ofstream(m_folder.path() + "spared");

    for (const CPath& entry : CPath::listEntries(m_folder))
        EXPECT_NE(entry.getFullPath(), m_outside + "sub/kept");
    m_folder.removeTreeFiltered([](const std::string& name) { return name != "spared"; });
    EXPECT_THAT(names(), UnorderedElementsAre("spared"));

    const CDir link = m_host.path() + "link";
    fs::create_directory_symlink(m_outside, m_host.path() + "link");
    link.removeTreeFiltered();
    EXPECT_TRUE(isOutsideIntact());
    link.removeTree();
    EXPECT_FALSE(link.exists());
    m_folder.removeTree();
    EXPECT_FALSE(m_folder.exists());
    EXPECT_TRUE(isOutsideIntact());
}

TEST_F(DirTest, isNotLuredOutsideWhileItRemoves) {
    constexpr int exchange = 2;  // RENAME_EXCHANGE
    const std::string inside = m_folder.path() + "sub", aside = m_host.path() + "aside";
    std::atomic<bool> done = false;
    std::thread attacker([&] {
        while (!done)
            syscall(SYS_renameat2, AT_FDCWD, inside.c_str(), AT_FDCWD, aside.c_str(), exchange);
    });
    for (int i = 0; i < 300 && isOutsideIntact(); ++i) {
        std::error_code error;
        fs::create_directory(inside, error);
        fs::create_directory_symlink(m_outside + "sub", aside, error);
        m_folder.removeTreeFiltered();
        fs::remove(aside, error);
    }
    done = true;
    attacker.join();
    EXPECT_TRUE(isOutsideIntact());
}

TEST_F(DirTest, removesLaterWhatItCannotRemoveNow) {
    const std::string locked = m_folder.path() + "locked";
    fs::create_directory(locked);
    std::ofstream(locked + "/file");
    std::ofstream(m_folder.path() + "free");
    fs::permissions(locked, fs::perms(0500));

    std::thread([&] {
        obeyModes();
        m_folder.removeTreeFiltered();
    }).join();
    EXPECT_THAT(names(), UnorderedElementsAre("locked"));

    fs::permissions(locked, fs::perms(0700));
    m_host.system("/proc/sys/kernel/random/boot_id", "the next");
    host::finishRemovals();
    EXPECT_THAT(names(), UnorderedElementsAre());
}

TEST_F(DirTest, tellsWhatItHoldsAndWhyNot) {
    std::ofstream(m_folder.path() + "file") << "12345";
    fs::create_directory(m_folder.path() + "sub");
    fs::create_symlink("nowhere", m_folder.path() + "link");
    const auto list = [&](int kinds) {
        std::map<std::string, int64_t> sizes;
        CDirEnum entries(m_folder, kinds);
        while (const auto entry = entries.next())
            sizes[entry->path.getFileName()] = entry->size;
        EXPECT_EQ(entries.lastError(), 0);
        return sizes;
    };
    using Sizes = std::map<std::string, int64_t>;
    EXPECT_EQ(list(CDirEnum::All), (Sizes{{"file", 5}, {"sub", 0}, {"link", 0}}));
    EXPECT_EQ(list(CDirEnum::Files | CDirEnum::Folders), (Sizes{{"file", 5}, {"sub", 0}}));

    CDirEnum missing(m_folder / "missing");
    EXPECT_FALSE(missing.next());
    EXPECT_EQ(missing.lastError(), ENOENT);
}

TEST_F(DirTest, removesOnlyWhatIsEmpty) {
    std::ofstream(m_folder.path() + "file");
    EXPECT_EQ(m_folder.remove(true), ENOTEMPTY);
    m_host.system("/proc/sys/kernel/random/boot_id", "the next");
    host::finishRemovals();
    EXPECT_THAT(names(), UnorderedElementsAre("file"));
    CFile::remove(m_folder / "file");
    EXPECT_EQ(m_folder.remove(), 0);
    EXPECT_EQ(m_folder.remove(), ENOENT);
    EXPECT_NE(CDir("/proc").remove(true), 0) << "it is in use, but it isn't empty either";
}
