#include "config/mirror_config_db.h"

#include <gmock/gmock.h>

#include "config/ini_file_config_db.h"
#include "host/testing.h"
#include "text/strings.h"

using ReadSync = CMirrorConfigDB::ReadSync;
using testing::ElementsAre;

namespace {

class MirrorTest : public testing::Test {
protected:
    host::TestHost m_host;
    CINIFileConfigDB m_primary{m_host.path() + "secure/settings.ini"};
    CINIFileConfigDB m_secondary{m_host.path() + "settings.ini"};
};

}  // namespace

TEST_F(MirrorTest, thePrimaryLiesOverTheSecondary) {
    CMirrorConfigDB mirror(m_primary, m_secondary);
    m_secondary.setValue("is_service", "1");
    m_secondary.setValue("restricted", "1");
    EXPECT_TRUE(mirror.setInt("restricted", 0));
    EXPECT_EQ(mirror.getInt("restricted", 0), 0) << "also when it is the caller's fallback";
    EXPECT_EQ(mirror.getInt("is_service", 0), 1);
    mirror.setValue("is_service", "");
    EXPECT_EQ(mirror.getInt("is_service", 0), 1) << "an empty value hides nothing";

    EXPECT_EQ(m_secondary.getInt("restricted"), 1);
    EXPECT_THAT(mirror.listKeys(), ElementsAre("restricted", "is_service"));
    mirror.deleteValue("restricted");
    EXPECT_EQ(mirror.getInt("restricted", 0), 0);
}

TEST_F(MirrorTest, readingMovesValues) {
    const struct {
        ReadSync readSync;
        const char *primary, *secondary;
    } cases[] = {{ReadSync::None, "new", "old"},
                 {ReadSync::ToPrimary, "new,old", "old"},
                 {ReadSync::Both, "new,old", "old,new"}};
    for (const auto& [readSync, primary, secondary] : cases) {
        m_primary.deleteSection("");
        m_secondary.deleteSection("");
        m_primary.setValue("new", "~!1");
        m_secondary.setValue("old", "2\t");
        CMirrorConfigDB mirror(m_primary, m_secondary, readSync);
        EXPECT_EQ(mirror.getValue("new"), "~!1");
        EXPECT_EQ(mirror.getValue("old"), "2\t");
        EXPECT_EQ(joinStrings(m_primary.listKeys(), ","), primary);
        EXPECT_EQ(joinStrings(m_secondary.listKeys(), ","), secondary);
        EXPECT_EQ(m_primary.getValue("old", "2\t"), "2\t");
    }
}

TEST_F(MirrorTest, sectionsAreMirrorsToo) {
    CMirrorConfigDB mirror(m_primary, m_secondary, ReadSync::None, true);
    m_secondary.setValue("key_info", "x", "deploy-params");
    const auto section = mirror.openSection("deploy-params");
    EXPECT_EQ(section->getValue("key_info"), "x");
    EXPECT_TRUE(section->setValue("max_offline_days", "9"));
    EXPECT_EQ(m_primary.getInt("max_offline_days", 0, "deploy-params"), 9);
    EXPECT_EQ(m_secondary.getInt("max_offline_days", 0, "deploy-params"), 9);
}

TEST_F(MirrorTest, snapshotsShowOneMoment) {
    CMirrorConfigDB mirror(m_primary, m_secondary);
    m_primary.setValue("a", "1", "x");
    m_secondary.setValue("b", "1", "x");
    const auto section = mirror.openSection("x");
    const auto before = section->snapshot();
    m_primary.setValue("a", "2", "x");
    m_secondary.setValue("b", "2", "x");
    EXPECT_EQ(before->getInt("a") + before->getInt("b"), 2);
    EXPECT_EQ(section->snapshot()->getInt("a"), 2);
    EXPECT_FALSE(before->setInt("a", 3));
    EXPECT_EQ(section->getInt("a"), 2);
}

// What an installer left would otherwise be taken over again at each start.
TEST_F(MirrorTest, deletesFromBothFiles) {
    CMirrorConfigDB mirror(m_primary, m_secondary);
    const auto section = mirror.openSection("install");
    const auto remaining = [&] {
        std::string all;
        for (AConfigDB* store : {&m_primary, &m_secondary})
            for (const char* name : {"install", "install\\deploy-params"})
                all += joinStrings(store->listKeys(name), ",") + ";";
        return all;
    };
    for (AConfigDB* store : {&m_primary, &m_secondary}) {
        for (const char* key : {"a", "b", "c"})
            store->setValue(key, "1", "install");
        store->setValue("key_info", "x", "install\\deploy-params");
    }
    mirror.deleteValue("a", "install");
    section->deleteValue("b");
    EXPECT_EQ(remaining(), "c;key_info;c;key_info;");
    section->deleteSection("deploy-params");
    EXPECT_EQ(remaining(), "c;;c;;");
    mirror.deleteSection("install");
    EXPECT_EQ(remaining(), ";;;;");
}
