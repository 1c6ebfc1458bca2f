#include "config/ini_file_config_db.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "host/testing.h"
#include "log/config.h"
#include "text/utf.h"

using testing::ElementsAre;
using testing::IsEmpty;

using namespace std::string_literals;

namespace {

class IniFileTest : public testing::Test {
protected:
    std::string content() const { return host::contentOf(m_path.path()); }
    void write(std::string_view text) const { std::ofstream(m_path.path()) << text; }

    host::TestHost m_host;
    const CPath m_path = m_host.path() + "settings.ini";
};

mode_t modeOf(const CPath& path) {
    struct stat status = {};
    stat(path.path().c_str(), &status);
    return status.st_mode & 0777;
}

}  // namespace

TEST_F(IniFileTest, readsWhatAnInstallerWrote) {
    write(
        "\xEF\xBB\xBF[General]\r\nappdata = C:\\Program Data\\x; y=\"z\" \r\nEMPTY=\r\n"
        "count=12 apples\r\nword=many\r\n;hidden=1\r\nappdata=second\r\n"
        "[Profile0 ]\r\nname=n\r\n[::1]\r\n[[::1]:443\\Detected]\r\nProxy=DIRECT");
    CINIFileConfigDB db(m_path);
    EXPECT_EQ(db.getValue("AppData"), "C:\\Program Data\\x; y=\"z\"");
    EXPECT_EQ(db.getValue("appdata", "", "general"), db.getValue("appdata"));
    EXPECT_EQ(db.getValue("empty", "fallback"), "fallback");
    EXPECT_EQ(db.getValue(";hidden", "fallback"), "fallback");
    EXPECT_EQ(db.getInt("empty", 7), 7);
    EXPECT_EQ(db.getInt("count", 7), 12);
    EXPECT_EQ(db.getInt("word", 7), 0);
    EXPECT_EQ(db.getValue("Proxy", "", "[::1]:443\\Detected"), "DIRECT");
    EXPECT_THAT(db.listKeys(), ElementsAre("appdata", "EMPTY", "count", "word"));
    EXPECT_THAT(db.listSections(), ElementsAre("Profile0", "::1", "[::1]:443"));
}

TEST_F(IniFileTest, changesOnlyTheLinesConcerned) {
    write(
        "; by hand\n\n[General]\na = 1  \n# about b\nb=2\n\n; about B\n[B]\nx=1\n"
        "\n[B\\C]\ny=1\n\n; about D\n[D]\nz=1");
    CINIFileConfigDB db(m_path);
    EXPECT_TRUE(db.setValue("A", "new"));
    EXPECT_TRUE(db.setValue("c", "3"));
    db.deleteValue("b");
    db.deleteSection("b");
    EXPECT_TRUE(db.setValue("v", "5", "E\\F"));
    EXPECT_EQ(content(),
              "; by hand\n\n[General]\na = new  \n# about b\nc=3\n\n; about D\n[D]\nz=1\n"
              "\n[E\\F]\nv=5\n");
}

TEST_F(IniFileTest, aRewrittenSectionLeavesNothingBehind) {
    CINIFileConfigDB db(m_path);
    db.setValue("first", "1");
    db.setValue("x", "1", "B");
    const std::string once = content();
    for (int i = 0; i < 3; ++i) {
        db.deleteSection("B");
        db.setValue("x", "1", "B");
    }
    EXPECT_EQ(content(), once);
}

TEST_F(IniFileTest, keepsAnyText) {
    const std::string texts[] = {"a=b;c",      "[General]",  "archive\t",    " blank",
                                 "two\nlines", "return\r",   "~!b64~eA==",   "~!sv1~",
                                 "nul\0s\0"s,  "\"quoted\"", "\xC3\xA4\xFF", "; no comment"};
    CINIFileConfigDB db(m_path);
    for (const std::string& text : texts) {
        EXPECT_TRUE(db.setValue("key", text));
        EXPECT_EQ(db.getValue("key"), text);
        EXPECT_FALSE(toWide(content()).empty()) << "not UTF-8: " << text;
    }
    EXPECT_THAT(db.listSections(), IsEmpty());
    EXPECT_THAT(db.listKeys(), ElementsAre("key"));
}

TEST_F(IniFileTest, refusesNamesThatWouldBecomeOtherSettings) {
    CINIFileConfigDB db(m_path);
    for (const char* key : {"", "a\nb", "a=b", ";a", "[a]", "a "})
        EXPECT_FALSE(db.setValue(key, "1")) << key;
    EXPECT_FALSE(db.setValue("a", "1", "x]\n[General"));
    EXPECT_EQ(content(), "");
}

TEST_F(IniFileTest, aPrefixIsTheRootOfTheStore) {
    CINIFileConfigDB whole(m_path);
    CINIFileConfigDB part(m_path, "Proxy");
    part.setValue("version", "2");
    part.setValue("Proxy", "DIRECT", "a:443\\LastGood");
    part.setValue("Proxy", "DIRECT", "a:443\\Detected\\10");
    part.setValue("Proxy", "DIRECT", "a:443\\Detected\\2");
    EXPECT_EQ(whole.getInt("version", 1, "Proxy"), 2);
    EXPECT_THAT(part.listSections(), ElementsAre("a:443"));
    EXPECT_THAT(part.listSections("a:443\\Detected"), ElementsAre("10", "2")) << "file order";

    whole.setValue("stays", "1", "Proxy2");
    part.deleteSection("");
    EXPECT_THAT(whole.listSections(), ElementsAre("Proxy2"));
}

TEST_F(IniFileTest, aMissingFileIsMadeOnlyWhenAsked) {
    CINIFileConfigDB reader(m_path, "", false);
    EXPECT_EQ(reader.getValue("state", "none"), "none");
    reader.deleteSection("x");
    EXPECT_FALSE(m_path.exists());
    const CINIFileConfigDB writer(m_path);
    EXPECT_TRUE(m_path.isFile());
}

TEST_F(IniFileTest, filesInASecureFolderAreTheirOwnersAlone) {
    const CPath folder = m_host.path() + "data/secure";
    const CPath path = folder.path() + "/settings.ini";
    CINIFileConfigDB db(path);
    EXPECT_EQ(modeOf(folder), 0700u);
    EXPECT_EQ(modeOf(path), 0600u);

    chmod(path.path().c_str(), 0644);  // as a copy of an open file is
    db.setValue("authKey", "secret");
    EXPECT_EQ(modeOf(path), 0600u);
}

TEST_F(IniFileTest, whatCantBeReadIsNotOverwritten) {
    std::filesystem::create_directory(m_path.path());
    const tavlo::Capture log(tavlo::Category::UTIL);
    CINIFileConfigDB db(m_path, "", false);
    EXPECT_FALSE(db.setValue("a", "1"));
    EXPECT_TRUE(log.contains("can't change " + m_path.path()));
    EXPECT_TRUE(m_path.isDirectory());

    const CPath large = m_host.path() + "large.ini";
    std::ofstream(large.path()) << "[General]\na=1\n";
    std::filesystem::resize_file(large.path(), 101 << 20);
    EXPECT_FALSE(CINIFileConfigDB(large).setValue("a", "2"));
    EXPECT_EQ(std::filesystem::file_size(large.path()), 101u << 20);
}

TEST_F(IniFileTest, remembersWhatItCantStoreYet) {
    const std::string folder = m_host.path() + "later";
    const CPath path = folder + "/settings.ini";
    CINIFileConfigDB db(path);
    const auto section = db.openSection("A");
    EXPECT_FALSE(db.setValue("old", "1", "A\\B"));
    db.deleteSection("a");
    EXPECT_FALSE(db.setValue("x", "1", "A"));
    EXPECT_FALSE(section->setValue("X", "2"));
    EXPECT_EQ(db.snapshot()->getValue("x", {}, "A"), "2");
    EXPECT_THAT(db.listSections("A"), IsEmpty());

    std::filesystem::create_directory(folder);
    CINIFileConfigDB other(path);
    EXPECT_EQ(section->getValue("x"), "2");
    EXPECT_TRUE(db.setValue("z", "3"));
    EXPECT_EQ(other.getValue("x", {}, "A"), "2");
    EXPECT_TRUE(other.setValue("x", "5", "A"));
    EXPECT_EQ(section->getValue("x"), "5");
}

TEST_F(IniFileTest, remembersWhatItChangedWhileTheFileCouldntBeRead) {
    CINIFileConfigDB db(m_path), other(m_path);
    db.setValue("a", "0");
    const std::string hidden = m_host.path() + "hidden";
    std::filesystem::rename(m_path.path(), hidden);
    std::filesystem::create_directory(m_path.path());
    EXPECT_FALSE(db.setValue("a", "1"));
    std::filesystem::remove(m_path.path());
    std::filesystem::rename(hidden, m_path.path());
    EXPECT_EQ(db.getValue("a"), "1");
    other.setValue("a", "2");
    EXPECT_EQ(db.getValue("a"), "2");
}

TEST_F(IniFileTest, whatItRemembersYieldsToNewerValues) {
    CINIFileConfigDB db(m_path), other(m_path);
    db.setValue("a", "0");
    db.setValue("b", "0");
    {
        const host::FileSizeLimit fullDisk(5);
        EXPECT_FALSE(db.setValue("a", "older"));
        EXPECT_FALSE(db.setValue("b", "kept"));
    }
    EXPECT_EQ(db.getValue("a"), "older");
    other.setValue("a", "newer");
    EXPECT_EQ(db.getValue("a"), "newer");
    db.setValue("c", "1");
    EXPECT_EQ(other.getValue("a"), "newer");
    EXPECT_EQ(other.getValue("b"), "kept");
}
