/*
 * Checks which disks fixedDrives reports and how full it says they are, using real mounts. The
 * fixture enters a mount namespace of its own and mounts small tmpfs file systems under made-up
 * device names. drives() then hands a filtered and edited copy of the mount table to the code
 * under test. The ids in that table are compared with those of the real mounts, so a test mounts
 * and fills its disks first and calls drives() last.
 */
#include "host/disks.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>

#include <chrono>
#include <filesystem>
#include <regex>

#include "host/files.h"
#include "host/process.h"
#include "host/testing.h"

using testing::ElementsAre;
using testing::Pair;
using namespace std::chrono_literals;

namespace {

// With mounts of its own, which the real ones don't see.
class Disks : public testing::Test {
protected:
    void SetUp() override {
        // The order matters: changing the propagation before unshare succeeded would alter the
        // machine's own mounts. Without MS_PRIVATE, mounts made here could spread back to a shared
        // parent.
        if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0)
            GTEST_SKIP() << "needs the right to mount";
    }

    std::string folder(const std::string& name) {
        const std::string path = m_machine.path() + name;
        std::filesystem::create_directory(path);
        return path;
    }
    static void mountDisk(const std::string& device, const std::string& path,
                          const std::string& size = "1m") {
        // tmpfs needs no device and shows any source name in the mount table, so "/dev/disk1"
        // needn't exist.
        const std::string options = "mode=755,size=" + size;
        ASSERT_EQ(mount(device.c_str(), path.c_str(), "tmpfs", 0, options.c_str()), 0);
    }
    // Without those of the machine that runs the test.
    std::map<std::string, std::string> drives() {
        std::string mounts = host::contentOf("/proc/self/mountinfo"), ours;
        std::istringstream lines(mounts);
        for (std::string line; std::getline(lines, line);) {
            if (line.find(m_machine.path()) != line.npos)
                ours += line + "\n";
        }
        // A plain "fuse" mount would be passed over as a user's program, while "fuseblk" with a
        // source in /dev counts as a disk.
        ours = std::regex_replace(ours, std::regex("- fuse none"), "- fuseblk /dev/late");
        ours = std::regex_replace(ours, std::regex("- tmpfs (.?pool)"), "- zfs $1");
        m_machine.system("/proc/self/mountinfo", ours);
        return host::fixedDrives();
    }

    host::TestHost m_machine;
};

TEST_F(Disks, areThoseThatStayInTheMachine) {
    const std::string disk = folder("a disk"), stick = folder("stick"), covered = folder("covered"),
                      file = folder("again") + "/file", gone = folder("gone");
    // The blank in the folder's name appears as \040 in the mount table, so this also covers the
    // decoding.
    mountDisk("/dev/disk1", disk);
    ASSERT_EQ(host::replaceFile(disk + "/half", std::string(512 << 10, 'x')), 0u);
    ASSERT_EQ(mount(disk.c_str(), folder("twice").c_str(), "", MS_BIND, nullptr), 0);
    mountDisk("/dev/stick1", stick);
    m_machine.system("/sys/class/block/stick1/removable", "1\n");
    mountDisk("/dev/disk2", covered);
    // Hides disk2: its path now leads to a mount with another id, so disk2 is not measured.
    mountDisk("none", covered);

    // All that a container shows of its machine's disk.
    mountDisk("/dev/disk3", gone);
    ASSERT_EQ(host::replaceFile(gone + "/file", "text"), 0u);
    ASSERT_EQ(host::replaceFile(file, "text"), 0u);
    ASSERT_EQ(mount((gone + "/file").c_str(), file.c_str(), "", MS_BIND, nullptr), 0);
    ASSERT_EQ(umount(gone.c_str()), 0);

    EXPECT_THAT(drives(), ElementsAre(Pair(disk, "50")));
}

// Each of its file systems has what all have free, and what it uses itself.
TEST_F(Disks, arePoolsOfZfsWithAllTheirFileSystems) {
    const std::string home = folder("home"), log = folder("log"), boot = folder("boot");
    mountDisk("rpool/home", home, "768k");
    mountDisk("rpool/var/log", log, "640k");
    mountDisk("rpool/home@monday", folder("snapshot"), "768k");
    mountDisk("bpool", boot);
    ASSERT_EQ(mount(home.c_str(), folder("twice").c_str(), "", MS_BIND, nullptr), 0);
    ASSERT_EQ(host::replaceFile(home + "/file", std::string(256 << 10, 'x')), 0u);
    ASSERT_EQ(host::replaceFile(log + "/file", std::string(128 << 10, 'x')), 0u);
    // Used are 256k + 128k = 384k, and both file systems have 512k free, which counts once. 384 of
    // 896 is 42.86 percent, rounded up to 43. The snapshot and the second mount of home add
    // nothing.
    EXPECT_THAT(drives(), ElementsAre(Pair(boot, "0"), Pair(home, "43")));
}

TEST_F(Disks, keepNobodyWaitingTwice) {
    const std::string good = folder("good");
    mountDisk("/dev/good", good);
    std::optional<host::HangingFolder> hanging(folder("hanging"));
    if (!hanging->isMounted())
        GTEST_SKIP() << "needs the right to mount";
    // The first round may spend the full second on the hanging disk. The second has to skip it, as
    // its question is still open.
    for (const auto longest : {5s, 1s}) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_THAT(drives(), ElementsAre(Pair(good, "0")));
        EXPECT_LT(std::chrono::steady_clock::now() - start, longest);
    }
}

TEST_F(Disks, mayHaveOddNames) {
    // Too few characters follow the backslash for an octal code, so it stays. The root passes
    // whatever its type, but its id 36 isn't that of the real mount.
    m_machine.system("/proc/self/mountinfo", "36 35 0:40 / / rw - cifs //server/share\\4 rw\n");
    EXPECT_TRUE(host::fixedDrives().empty()) << "it isn't this machine's root";
}

TEST_F(Disks, countAsDfDoes) {
    m_machine.system("/proc/self/mountinfo", host::contentOf("/proc/self/mountinfo"));
    const auto df = host::run({"df", "--output=pcent", "/"});
    ASSERT_TRUE(df);
    // Somebody may be writing meanwhile.
    EXPECT_NEAR(std::stoi(host::fixedDrives()["/"]),
                std::stoi(df->text.substr(df->text.find('\n'))), 1);
}

}  // namespace
