#include "host/registry.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "host/files.h"
#include "host/root.h"
#include "host/testing.h"
#include "host/user.h"

using namespace host;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::string textOf(Hive hive, const char* path, const char* name) {
    const auto key = RegistryKey::open(hive, path, Open::Read);
    const auto value = key ? key->value(name) : Failure{key.code()};
    return value ? value->text : "(" + std::to_string(value.code()) + ")";
}

}  // namespace

class Registry : public testing::Test {
protected:
    TestHost m_machine;
};

TEST_F(Registry, KeepsKeysAndValues) {
    EXPECT_EQ(RegistryKey::open(Hive::LocalMachine, "Software\\Vendor", Open::Write).code(),
              Error::NotFound);
    auto key = RegistryKey::open(Hive::LocalMachine, "Software\\\\Vendor\\", Open::Create);
    ASSERT_TRUE(key);
    EXPECT_EQ(key->setValue("Port", {4, "8080"}), 0u);
    EXPECT_EQ(key->setValue("", {1, "default"}), 0u);
    EXPECT_EQ(key->setValue("bad", {1, "\xFF"}), Error::BadParameter);
    EXPECT_EQ(key->setValue("PORT", {4, "9090"}), 0u);
    EXPECT_THAT(key->valueNames(), ElementsAre("", "Port"));
    EXPECT_EQ(textOf(Hive::LocalMachine, "SOFTWARE\\vendor", "port"), "9090");
    EXPECT_EQ(textOf(Hive::CurrentUser, "SOFTWARE\\vendor", "port"), "(2)");

    auto reader = RegistryKey::open(Hive::LocalMachine, "", Open::Read);
    EXPECT_THAT(reader->keyNames(), ElementsAre("Software"));
    EXPECT_EQ(reader->removeKey("Software"), Error::NotAllowed);

    EXPECT_EQ(key->removeValue("port"), 0u);
    EXPECT_EQ(key->removeValue("port"), Error::NotFound);
    auto root = RegistryKey::open(Hive::LocalMachine, "", Open::Write);
    EXPECT_EQ(root->removeKey("software\\vendor"), 0u);
    EXPECT_EQ(key->setValue("Port", {4, "1"}), Error::NotFound);
}

TEST_F(Registry, BeginsAnewBesideADamagedFile) {
    const std::string file = m_machine.path() + "registry.json";
    ASSERT_EQ(replaceFile(file, "{dam"), 0u);
    EXPECT_EQ(textOf(Hive::LocalMachine, "Software", "a"), "(1009)");
    auto key = RegistryKey::open(Hive::LocalMachine, "Software", Open::Create);
    ASSERT_TRUE(key);
    EXPECT_EQ(key->setValue("a", {1, "b"}), 0u);
    EXPECT_EQ(textOf(Hive::LocalMachine, "Software", "a"), "b");
    EXPECT_EQ(contentOf(file + ".damaged"), "{dam");
}

TEST_F(Registry, LosesNoChangeOfOtherThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([i] {
            auto key = RegistryKey::open(Hive::CurrentUser, "Shared", Open::Create);
            EXPECT_EQ(key->setValue("value" + std::to_string(i), {1, "x"}), 0u);
        });
    }
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(RegistryKey::open(Hive::CurrentUser, "Shared", Open::Read)->valueNames().size(), 8u);
}

TEST_F(Registry, HidesRestrictedKeysFromOthers) {
    constexpr auto path = "Software\\Vendor\\system_id";
    auto key = RegistryKey::open(Hive::LocalMachine, path, Open::Create);
    ASSERT_EQ(key->setValue("soft", {1, "secret"}), 0u);
    ASSERT_EQ(key->restrict(AccessRule::ownerOnly()), 0u);
    ASSERT_EQ(
        RegistryKey::open(Hive::LocalMachine, "Software\\Vendor\\system_id\\sub", Open::Create)
            ->setValue("soft", {1, "secret"}),
        0u);

    EXPECT_EQ(textOf(Hive::LocalMachine, path, "soft"), "secret");
    EXPECT_EQ(readFile(m_machine.path() + "registry.json")->find("secret"), std::string::npos);
    struct stat status;
    ASSERT_EQ(stat((m_machine.path() + "registry-private.json").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    const auto vendor = RegistryKey::open(Hive::LocalMachine, "Software\\Vendor", Open::Read);
    EXPECT_THAT(vendor->keyNames(), ElementsAre("system_id"));

    if (geteuid() == 0) {
        const ActingAs acting({12345, 12345, "someone", "/", ""});
        EXPECT_EQ(textOf(Hive::LocalMachine, path, "soft"), "(2)");
        EXPECT_THAT(vendor->keyNames(), IsEmpty());
        EXPECT_EQ(RegistryKey::open(Hive::LocalMachine, "Software", Open::Write).code(),
                  Error::NotAllowed);
        EXPECT_TRUE(RegistryKey::open(Hive::CurrentUser, "Software", Open::Create));
    }

    EXPECT_EQ(key->restrict(AccessRule::localUsers()), 0u);
    EXPECT_NE(readFile(m_machine.path() + "registry.json")->find("secret"), std::string::npos);
    EXPECT_EQ(textOf(Hive::LocalMachine, path, "soft"), "secret");
}

TEST_F(Registry, ReadsHivesOfOtherUsers) {
    const std::string id = userId(currentUid());
    auto own = RegistryKey::open(Hive::CurrentUser, "Software", Open::Create);
    ASSERT_EQ(own->setValue("proxy", {1, "p:8080"}), 0u);
    EXPECT_EQ(textOf(Hive::Users, (id + "\\Software").c_str(), "proxy"), "p:8080");

    const std::string profile =
        textOf(Hive::LocalMachine,
               ("Software\\Microsoft\\Windows NT\\CurrentVersion\\ProfileList\\" + id).c_str(),
               "ProfileImagePath");
    ASSERT_EQ(mountHive("KS1_other", profile + "/NTUSER.DAT"), 0u);
    EXPECT_THAT(RegistryKey::open(Hive::Users, "", Open::Read)->keyNames(), Contains("KS1_other"));
    EXPECT_EQ(textOf(Hive::Users, "\\KS1_other\\software", "proxy"), "p:8080");
    EXPECT_EQ(RegistryKey::open(Hive::Users, "KS1_other", Open::Write).code(), Error::NotAllowed);
    EXPECT_EQ(unmountHive("KS1_other"), 0u);
    EXPECT_EQ(textOf(Hive::Users, "KS1_other\\software", "proxy"), "(2)");
}

TEST_F(Registry, ReadsAForeignHiveOnceAndFast) {
    const std::string path = m_machine.path() + "NTUSER.DAT";
    std::string hive = R"({"keys": {"Software": {"values": {"proxy": [1, "p:8080"]}})";
    for (int i = 0; hive.size() < 1'000'000; ++i)
        hive += ",\"" + std::to_string(i) + "\":{}";
    ASSERT_EQ(replaceFile(path, hive + "}}"), 0u);
    const auto start = std::chrono::steady_clock::now();
    ASSERT_EQ(mountHive("x", path), 0u);
    std::filesystem::remove(path);
    for (int i = 0; i < 1000; ++i)
        ASSERT_EQ(textOf(Hive::Users, "x\\software", "proxy"), "p:8080");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    unmountHive("x");
}

TEST_F(Registry, WritesNothingThatItCouldNotReadAgain) {
    auto key = RegistryKey::open(Hive::CurrentUser, "Software", Open::Create);
    EXPECT_EQ(key->setValue("large", {1, std::string(1 << 20, 'x')}), Error::TooLarge);
    std::string deep;
    for (int i = 0; i < 1000; ++i)
        deep += "x\\";
    EXPECT_EQ(RegistryKey::open(Hive::CurrentUser, deep, Open::Create).code(), Error::TooLarge);
    EXPECT_EQ(key->setValue("small", {1, "x"}), 0u);
}

TEST_F(Registry, RefusesWhatIsNoHive) {
    const std::string path = m_machine.path() + "NTUSER.DAT";
    EXPECT_EQ(mountHive("x", path), Error::NotFound);

    std::string deep;
    for (int i = 0; i < 100'000; ++i)
        deep += R"({"keys":{"k":)";
    deep += "{}" + std::string(200'000, '}');
    const std::string contents[] = {
        "",
        "[]",
        "{",
        R"({"values": {"a": "b"}})",
        R"({"values": {"a": [1]}})",
        R"({"values": [[1, "b"]]})",
        R"({"keys": {"a": 5}})",
        R"({"keys": 5})",
        deep,
        "{}" + std::string(1 << 20, ' '),
    };
    for (const std::string& content : contents) {
        ASSERT_EQ(replaceFile(path, content), 0u);
        EXPECT_EQ(mountHive("x", path), Error::DamagedStore) << content.substr(0, 40);
    }

    std::filesystem::remove(path);
    std::filesystem::create_symlink("/etc/passwd", path);
    EXPECT_EQ(mountHive("x", path), Error::DamagedStore);
    std::filesystem::remove(path);
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    EXPECT_EQ(mountHive("x", path), Error::DamagedStore);

    if (geteuid() != 0)
        return;
    const ActingAs acting(userOf(1));
    EXPECT_NE(mountHive("x", "/proc/" + std::to_string(getpid()) + "/root/none"), Error::NotFound)
        << "whoever looks there may have to wait for ever";
}
