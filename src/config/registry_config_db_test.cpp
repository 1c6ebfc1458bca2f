#include "config/registry_config_db.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <cstdlib>

#include "host/testing.h"
#include "host/user.h"
#include "platform/path.h"

using host::Hive;
using host::RegistryKey;
using testing::ElementsAre;

namespace {

constexpr auto path = R"(SOFTWARE\Olvane)";

class RegistryConfigTest : public testing::Test {
protected:
    const host::TestHost m_host;
};

}  // namespace

TEST_F(RegistryConfigTest, sectionsAreKeys) {
    CRegistryConfigDB db(Hive::LocalMachine, path, CRegistryConfigDB::Writable);
    EXPECT_TRUE(db.setValue("@", "Service", "SafeBoot\\Agent"));
    EXPECT_TRUE(db.setInt("id", -1));

    auto key = RegistryKey::open(Hive::LocalMachine, R"(SOFTWARE\Olvane\SafeBoot\Agent)",
                                 host::Open::Read);
    ASSERT_TRUE(key);
    EXPECT_EQ(key->value("")->text, "Service");
    EXPECT_THAT(db.listKeys("SafeBoot\\Agent"), ElementsAre("@"));
    EXPECT_THAT(db.listSections(), ElementsAre("SafeBoot"));

    uint32_t type = 0;
    EXPECT_EQ(db.getValue("ID", "", "", &type), "-1");
    EXPECT_EQ(type, AConfigDB::Number);

    db.deleteValue("id");
    EXPECT_EQ(db.getInt("id", 7), 7);
    db.deleteSection("safeboot");
    EXPECT_TRUE(db.listSections().empty());
}

TEST_F(RegistryConfigTest, aReadOnlyStoreChangesNothing) {
    CRegistryConfigDB early(Hive::LocalMachine, path);
    EXPECT_EQ(early.getValue("host", "none"), "none");
    EXPECT_FALSE(RegistryKey::open(Hive::LocalMachine, path, host::Open::Read));

    CRegistryConfigDB(Hive::LocalMachine, path, CRegistryConfigDB::Writable).setValue("host", "a");
    EXPECT_FALSE(early.setValue("host", "b"));
    early.deleteValue("host");
    early.deleteSection("");
    EXPECT_EQ(early.getValue("host"), "a");
}

TEST_F(RegistryConfigTest, canBeWrittenOnlyIfItExists) {
    const auto open = [] {
        return CRegistryConfigDB(Hive::LocalMachine, path, CRegistryConfigDB::WritableIfExists);
    };
    EXPECT_THROW(open(), std::runtime_error);
    EXPECT_FALSE(RegistryKey::open(Hive::LocalMachine, path, host::Open::Read));
    const CRegistryConfigDB creator(Hive::LocalMachine, path, CRegistryConfigDB::Writable);
    EXPECT_TRUE(open().setValue("host", "a", "section"));
}

TEST_F(RegistryConfigTest, expandsReferences) {
    setenv("CONFIG_TEST", "home", 1);
    CRegistryConfigDB db(Hive::CurrentUser, path, CRegistryConfigDB::Writable);
    const std::string text = "100% %CONFIG_TEST%/%CONFIG_TEST_NONE%%CONFIG_TEST%%";
    db.setValue("path", text, "", AConfigDB::ExpandableText);
    EXPECT_EQ(db.getValue("path"), "100% home/%CONFIG_TEST_NONE%home%");
    // Another user could make us send him what the environment holds.
    CRegistryConfigDB users(Hive::Users, host::userId(host::currentUid()) + "\\" + path);
    EXPECT_EQ(users.getValue("path"), text);
    db.setValue("path", text);
    EXPECT_EQ(db.getValue("path"), text);
}

TEST_F(RegistryConfigTest, whatCantBeReadNowIsNotAbsent) {
    CRegistryConfigDB db(Hive::LocalMachine, path, CRegistryConfigDB::Writable);
    db.setValue("id", "1");
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    const rlimit none = {0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_THROW(db.getValue("id"), std::runtime_error);
    EXPECT_THROW(db.listKeys(), std::runtime_error);
    EXPECT_FALSE(db.setValue("id", "2"));
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_EQ(db.getValue("id"), "1");
}

TEST_F(RegistryConfigTest, keysCanBeKeptFromOtherUsers) {
    CRegistryConfigDB db(Hive::LocalMachine, path, CRegistryConfigDB::Writable);
    EXPECT_TRUE(db.setKeyPerms(FilePerms("D:P(A;;GA;;;SY)")));
    EXPECT_TRUE(db.setValue("id", "secret"));
    EXPECT_EQ(db.getValue("id"), "secret");
    EXPECT_TRUE(CPath(m_host.path() + "registry-private.json").isFile());
}
