#include "platform/file.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <cerrno>
#include <filesystem>

#include "host/process.h"
#include "host/testing.h"
#include "platform/temp_file.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

class FileTest : public testing::Test {
protected:
    void write(const CPath& path, std::string_view text) const {
        CFile file;
        ASSERT_TRUE(file.open(path, "wb"));
        file.writeString(text);
        ASSERT_TRUE(file.close());
    }

    host::TestHost m_host;
    const CPath m_path = m_host.path() + "file";
};

}  // namespace

TEST_F(FileTest, readsWhatWasWritten) {
    write(m_path, "ORDF\nlong line\nend");
    CFile file(m_path);
    ASSERT_TRUE(file.openMode("rb"));
    char buffer[8];
    EXPECT_EQ(file.read(buffer, 2, 2), 2u);
    EXPECT_STREQ(file.gets(buffer, sizeof buffer), "\n");
    EXPECT_STREQ(file.gets(buffer, sizeof buffer), "long li");
    EXPECT_STREQ(file.gets(buffer, sizeof buffer), "ne\n");
    EXPECT_EQ(file.read(buffer, 2, 2), 1u) << "only whole items count";
    EXPECT_TRUE(file.isEof());
    EXPECT_EQ(file.gets(buffer, sizeof buffer), nullptr);
    EXPECT_EQ(file.lastError(), 0);
    EXPECT_TRUE(file.seek(-3, SEEK_END));
    EXPECT_FALSE(file.isEof());
    EXPECT_STREQ(file.gets(buffer, sizeof buffer), "end");
    EXPECT_FALSE(file.truncate(0)) << "it is only read";
}

TEST_F(FileTest, isCutOffWhereItIsWrittenOn) {
    write(m_path, "0123456789");
    CFile file;
    ASSERT_TRUE(file.open(m_path, "r+b"));
    EXPECT_TRUE(file.seek(4, SEEK_SET));
    file.writeString("end");
    EXPECT_TRUE(file.truncate(7));
    EXPECT_TRUE(file.close());
    EXPECT_EQ(host::contentOf(m_path.path()), "0123end");
}

TEST_F(FileTest, isLockedUntilItIsClosed) {
    write(m_path, "");
    CFile writer, reader, other;
    ASSERT_TRUE(writer.open(m_path, "r+b") && reader.open(m_path, "rb") &&
                other.open(m_path, "rb"));
    EXPECT_TRUE(reader.lock() && other.lock({0ms})) << "readers share it";
    EXPECT_FALSE(writer.lock({0ms}));
    EXPECT_EQ(writer.lastError(), ETIMEDOUT);
    reader.close();
    other.close();
    EXPECT_TRUE(writer.lock({0ms}));
    ASSERT_TRUE(reader.openMode("rb"));
    EXPECT_FALSE(reader.lock({0ms}));
}

TEST_F(FileTest, reportsErrors) {
    CFile file(m_path);
    EXPECT_FALSE(file.openMode("rb"));
    EXPECT_EQ(file.lastError(), ENOENT);
    EXPECT_FALSE(file.seek(0, SEEK_SET));
    EXPECT_THROW(file.writeString("x"), std::runtime_error);

    ASSERT_TRUE(file.open("/dev/full", "wb"));
    file.writeString("fits into the buffer");
    EXPECT_FALSE(file.close());
    EXPECT_EQ(file.lastError(), ENOSPC);
}

TEST_F(FileTest, waitsForNobodyAtAPipe) {
    ASSERT_EQ(mkfifo(m_path.path().c_str(), 0600), 0);
    CFile file;
    char byte;
    EXPECT_TRUE(!file.open(m_path, "rb") || file.read(&byte, 1, 1) == 0);
    file.close();
    EXPECT_FALSE(file.open(m_path, "wb"));
}

TEST_F(FileTest, removes) {
    write(m_path, "");
    EXPECT_EQ(CFile::remove(m_path), 0);
    EXPECT_EQ(CFile::remove(m_path), ENOENT);
    EXPECT_EQ(CFile::remove(m_path, true), ENOENT);
    fs::create_directory(m_path.path());
    EXPECT_EQ(CFile::remove(m_path, true), EISDIR);
    EXPECT_TRUE(m_path.exists());
}

TEST_F(FileTest, keepsADownloadOnlyOnceItIsRenamed) {
    const CPath part = m_path.path() + ".tmp";
    for (const bool isComplete : {false, true}) {
        CFile file;
        ASSERT_TRUE(file.open(part, "wb"));
        file.removeOnDestroy();
        file.writeString("new");
        if (isComplete) {
            write(m_path, "old");
            EXPECT_TRUE(file.close());
            EXPECT_EQ(file.renameTo(m_path), 0);
            write(part, "next download");
        }
    }
    EXPECT_EQ(host::contentOf(m_path.path()), "new");
    EXPECT_EQ(host::contentOf(part.path()), "next download");
}

TEST_F(FileTest, movesToAnotherFileSystem) {
    write(m_path, "text");
    const CPath target = CEnvironment::MakeTempFile("move", "/dev/shm");
    EXPECT_EQ(CFile(m_path).renameTo(target), 0);
    EXPECT_EQ(host::contentOf(target.path()), "text");
    EXPECT_FALSE(m_path.exists());
    CFile::remove(target);
}

TEST_F(FileTest, copiesWholeFilesOnly) {
    const CPath program = m_host.path() + "program";
    ASSERT_TRUE(CFile::copy("/bin/sleep", program));
    const auto running = host::start({program.path(), "60"});
    ASSERT_TRUE(running);
    EXPECT_TRUE(CFile::copy("/bin/true", program)) << "over a program that runs";
    host::kill(*running);
    EXPECT_TRUE(host::waitFor(*running, {std::chrono::seconds(60)}));
    EXPECT_EQ(host::run({program.path()})->exitCode, 0);

    write(m_path, "old");
    EXPECT_FALSE(CFile::copy(m_host.path() + "missing", m_path));
    EXPECT_EQ(host::contentOf(m_path.path()), "old");
    EXPECT_FALSE(CFile::copy(m_path, m_host.path() + "missing/file"));
}

TEST_F(FileTest, noticesThatAFullDiskHasCutACopyShort) {
    // Others don't see the disk, and it ends with this process. Not everybody can have one.
    const std::string disk = m_host.path() + "disk/", image = m_host.path() + "image";
    fs::create_directory(disk);
    if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
        host::run({"mkfs.ext4", "-q", "-O", "^has_journal", image, "1M"}).code() ||
        host::run({"mount", "-o", "loop", image, disk})->exitCode != 0)
        GTEST_SKIP() << "no disk of its own";
    write(disk + "file", "old");
    write(m_path, std::string(2'000'000, 'x'));
    EXPECT_FALSE(CFile::copy(m_path, disk + "file"));
    EXPECT_EQ(fs::file_size(disk + "file"), 3u);
    EXPECT_EQ(umount(disk.c_str()), 0);
}

TEST_F(FileTest, temporaryFilesAreNewAndTheOwners) {
    CPath path;
    {
        TempFileMaker file("much too long", m_host.path());
        path = file;
        EXPECT_TRUE(path.getFileName().starts_with("much too-"));
        EXPECT_EQ(fs::status(path.path()).permissions(), fs::perms(0600));
        EXPECT_NE(path.path(), TempFileMaker("much too long", m_host.path()).path());
        file.writeString("x");
        EXPECT_TRUE(file.close());
        EXPECT_EQ(host::contentOf(path.path()), "x");
    }
    EXPECT_FALSE(path.exists());
    EXPECT_FALSE(TempFileMaker("x", m_host.path() + "missing").isOpen());
}
