#include "platform/path.h"

#include <gtest/gtest.h>

#include "host/testing.h"
#include "platform/folders.h"
#include "platform/temp_file.h"

TEST(Path, takesTextsApart) {
    const struct {
        const char *text, *path, *directory, *fileName, *extension;
    } cases[] = {
        {"C:\\a\\\\b\\setup.exe", "C:/a/b/setup.exe", "C:/a/b/", "setup.exe", "exe"},
        {"/a/\"b c\"/d.tar.gz", "/a/b c/d.tar.gz", "/a/b c/", "d.tar.gz", "gz"},
        {"/a.d/b", "/a.d/b", "/a.d/", "b", ""},
        {"/a/b/", "/a/b/", "/a/", "b", ""},
        {"/b", "/b", "/", "b", ""},
        {"b.c", "b.c", "", "b.c", "c"},
        {"/", "/", "/", "", ""},
        {"", "", "", "", ""},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.text);
        const CPath path(expected.text);
        EXPECT_EQ(path.path(), expected.path);
        EXPECT_EQ(path.getDirectory(true), expected.directory);
        EXPECT_EQ(path.getFileName(), expected.fileName);
        EXPECT_EQ(path.getExtension(), expected.extension);
    }
    EXPECT_EQ(CPath("/a/b").getDirectory(), "/a");
    EXPECT_EQ(CPath("/b").getDirectory(), "/");
    EXPECT_EQ(CPath("/a/b.c").getExtension(true), ".c");
}

TEST(Path, becomesAbsolute) {
    EXPECT_EQ(CPath("x/../y/").getFullPath(), getCurrentWorkingDir() + "/y");
    EXPECT_EQ(CPath("/x/./y").getFullPath(true), "/x/y/");
    EXPECT_EQ(CPath("/..").getFullPath(true), "/");
    EXPECT_EQ(CPath("").getFullPath(true), "");
}

TEST(Path, tellsWhatIsThere) {
    const host::TestHost machine;
    const TempFileMaker file;
    EXPECT_TRUE(file.exists() && file.isFile() && file.isReadable() && !file.isDirectory());
    const CPath missing = file.path() + "x";
    EXPECT_FALSE(missing.exists() || missing.isFile() || missing.isReadable());
    EXPECT_THROW(missing.getModificationTime(), std::runtime_error);

    EXPECT_EQ(CPath::touch(missing), 0);
    EXPECT_NEAR(missing.getModificationTime(), std::time(nullptr), 60);
    EXPECT_EQ(CFile::remove(missing), 0);
    EXPECT_EQ(CPath::touch(missing.path() + "/y"), ENOENT);
}
