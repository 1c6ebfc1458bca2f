#include "config/config_db.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <functional>

#include "config/caching_config_db.h"
#include "config/ini_file_config_db.h"
#include "config/mirror_config_db.h"
#include "config/registry_config_db.h"
#include "host/testing.h"

using Secret = security::SecureBuffer;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using testing::UnorderedElementsAre;

namespace {

class ConfigDBTest : public testing::Test {
protected:
    static std::string clearText(const Secret& buffer) {
        const auto clear = buffer.data();
        return {clear.begin(), clear.end()};
    }

    std::string storedText(std::string_view key) { return m_db.getStored(key, {})->text; }

    host::TestHost m_host;
    CINIFileConfigDB m_db{m_host.path() + "settings.ini"};
    CINIFileConfigDB m_other{m_host.path() + "other.ini"};
};

}  // namespace

TEST_F(ConfigDBTest, listsAreReplacedAsAWhole) {
    EXPECT_THAT(m_db.getArray("places", "button"), IsEmpty());
    EXPECT_TRUE(m_db.setArray("places", {"kind=menu", "", "two\nlines"}, "button"));
    EXPECT_THAT(m_db.getArray("places", "button"), ElementsAre("kind=menu", "", "two\nlines"));
    EXPECT_TRUE(m_db.setArray("places", {"one"}, "button"));
    EXPECT_THAT(m_db.listKeys("button"), UnorderedElementsAre("places_count", "places_0"));

    m_db.setInt("places_count", 2000000000, "button");
    EXPECT_THAT(m_db.getArray("places", "button"), ElementsAre("one"));
}

TEST_F(ConfigDBTest, aValueCanHaveAnotherName) {
    EXPECT_FALSE(m_db.renameValue("old", "new", "A"));
    m_db.setValue("old", " text", "A");
    m_db.setValue("new", "other", "A");
    EXPECT_FALSE(m_db.renameValue("old", "no=key", "A"));
    EXPECT_TRUE(m_db.renameValue("old", "OLD", "A"));
    EXPECT_TRUE(m_db.renameValue("old", "new", "A"));
    EXPECT_EQ(m_db.getValue("new", "", "A"), " text");
    EXPECT_THAT(m_db.listKeys("A"), ElementsAre("new"));
}

TEST_F(ConfigDBTest, anOpenedSectionOutlivesItsDeletion) {
    const auto section = m_db.openSection("Proxy");
    const auto below = section->openSection("a:443");
    below->setValue("Proxy", "DIRECT", "LastGood");
    EXPECT_EQ(m_db.getValue("Proxy", "", "Proxy\\a:443\\LastGood"), "DIRECT");
    EXPECT_THAT(section->listSections(), ElementsAre("a:443"));

    m_db.deleteSection("Proxy");
    EXPECT_THAT(section->listSections(), IsEmpty());
    EXPECT_TRUE(below->setInt("Port", 443));
    EXPECT_EQ(m_db.openSection("")->getInt("Port", 0, "Proxy\\a:443"), 443);
}

TEST_F(ConfigDBTest, aSectionOutlivesItsStore) {
    const std::function<std::unique_ptr<AConfigDB>()> stores[] = {
        [&] { return std::make_unique<CINIFileConfigDB>(m_host.path() + "settings.ini"); },
        [&] { return std::make_unique<CMirrorConfigDB>(m_db, m_other); },
        [&] { return std::make_unique<CachingConfigDB>(m_db); },
        [] {
            return std::make_unique<CRegistryConfigDB>(host::Hive::LocalMachine, "Software",
                                                       CRegistryConfigDB::Writable);
        },
    };
    for (const auto& open : stores) {
        const auto section = open()->openSection("a")->openSection("b");
        EXPECT_TRUE(section->setValue("key", "1"));
        EXPECT_EQ(open()->getValue("key", "", "a\\b"), "1");
        section->deleteSection("");
        EXPECT_EQ(open()->getValue("key", "", "a\\b"), "");
    }
}

TEST_F(ConfigDBTest, whatCantBeReadNowIsNotAbsent) {
    m_db.setSecureValue("authKey", Secret("secret", 6, 's'));
    for (const std::string name : {"settings.ini", "machine.key"}) {
        const std::string file = m_host.path() + name;
        std::filesystem::rename(file, file + ".away");
        std::filesystem::create_symlink(file, file);  // fails as without free descriptors
        EXPECT_THROW(m_db.getValue("authKey"), std::runtime_error) << name;
        std::filesystem::rename(file + ".away", file);
        EXPECT_EQ(m_db.getValue("authKey"), "secret");
    }
}

TEST_F(ConfigDBTest, copiesSectionsWithWhatIsSecuredInThem) {
    m_db.setValue("version", "2", "Proxy");
    m_db.setSecureValue("ProxyPass", Secret("secret", 6, 's'), "Proxy\\a:443\\LastGood");

    m_db.copySubtree("Proxy", m_other, "Harlen\\Proxy", false);
    EXPECT_THAT(m_other.listSections("Harlen\\Proxy"), IsEmpty());
    m_db.copySubtree("Proxy", m_other, "Harlen\\Proxy", true);
    EXPECT_EQ(m_other.getInt("version", 0, "Harlen\\Proxy"), 2);
    const auto copy = m_other.getStored("ProxyPass", "Harlen\\Proxy\\a:443\\LastGood");
    ASSERT_TRUE(copy);
    EXPECT_THAT(copy->text, StartsWith("~!sv1~"));
    EXPECT_EQ(m_other.getValue("ProxyPass", "", "Harlen\\Proxy\\a:443\\LastGood"), "secret");
}

TEST_F(ConfigDBTest, securedValuesAreClearOnlyForTheCaller) {
    const Secret none('s');
    EXPECT_TRUE(m_db.getSecureValue("password", none).empty());

    for (const char level : {'s', 'u', '\0', 'n'}) {
        EXPECT_TRUE(m_db.setSecureValue("password", Secret("se\0cret", 7, level)));
        EXPECT_EQ(storedText("password").starts_with("~!sv1~"), level != 'n');
        const Secret found = m_db.getSecureValue("password", none);
        EXPECT_EQ(clearText(found), std::string("se\0cret", 7));
    }
}

TEST_F(ConfigDBTest, aPlainPasswordIsSecuredWhenItIsRead) {
    m_db.setValue("password", "secret");
    EXPECT_EQ(clearText(m_db.getSecureValue("password", Secret('n'))), "secret");
    EXPECT_EQ(clearText(m_db.getSecureValue("password", Secret('p'))), "secret");
    EXPECT_EQ(storedText("password"), "secret") << "another process must be able to read it";
    EXPECT_EQ(clearText(m_db.getSecureValue("password", Secret('s'))), "secret");
    EXPECT_THAT(storedText("password"), StartsWith("~!sv1~"));
    EXPECT_EQ(clearText(m_db.getSecureValue("password", Secret('s'))), "secret");
}

TEST_F(ConfigDBTest, damagedSecretsReadLikeNone) {
    m_db.setSecureValue("password", Secret("secret", 6, 's'));
    const std::string whole = storedText("password");
    for (const std::string& damaged :
         {whole.substr(0, whole.size() - 8), std::string("~!sv1~"), std::string("~!sv1~???"),
          whole.substr(0, whole.size() - 8) + "AAAAAAAA"}) {
        m_db.setStored("password", {}, {damaged});
        EXPECT_EQ(m_db.getValue("password", "fallback"), "fallback") << damaged;
        EXPECT_EQ(clearText(m_db.getSecureValue("password", Secret("x", 1, 's'))), "x") << damaged;
    }
}
