#include "host/proxy/desktop_proxies.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <optional>

#include "host/proxy/dconf.h"
#include "host/testing.h"
#include "host/user.h"
#include "text/hex.h"

namespace {

using Values = std::map<std::string, std::string>;

// Made by dconf itself, of the values below.
const std::string database = *fromHex(
    "4756617269616e7400000000000000001800000038010000000000280a00000000000000020000000300000004"
    "000000040000000500000005000000070000000800000008000000d4b50200ffffffff3801000001004c003c01"
    "0000400100005e31bcef0700000040010000040076004801000051010000db583d4e07000000510100000c0076"
    "00600100007a010000609b294b080000007a01000004007600800100008601000028e6eae60700000086010000"
    "05004c008c0100009001000006a9fc9004000000900100000400760098010000a3010000e837d59200000000a3"
    "01000007004c00ac010000b00100001922f93106000000b001000006004c00b8010000c80100001bb447c40700"
    "0000c801000006004c00d0010000d80100007938254b08000000d801000004007600e0010000eb0100002f0000"
    "00060000006d6f6465000000006d616e75616c00007369676e6f72652d686f7374730000006c6f63616c686f73"
    "74002e636f72702e74657374000a15006173706f72740000901f00000069687474702f0005000000686f737400"
    "0000007765622e7465737400007373797374656d2f00000700000070726f78792f000004000000080000000200"
    "00000100000068747470732f00000900000003000000686f73740000000031302e302e302e35000073");

// An administrator's for all, with /system/proxy/http/host locked.
const std::string companys = *fromHex(
    "4756617269616e740000000000000000180000001c010000000000280900000000000000030000000500000006"
    "00000006000000060000000800000008000000090000008f390d7bffffffff1c01000006004800240100004801"
    "00001922f931040000006301000006004c006c010000780100005e31bcef010000007801000004007600800100"
    "0089010000ed0b01910500000089010000040076009001000096010000e837d592060000009601000007004c00"
    "a0010000a401000028e6eae601000000a401000005004c00ac010000b4010000d4b50200ffffffffb401000001"
    "004c00b8010000bc010000db583d4e01000000bc0100000c007600c8010000db01000006a9fc9005000000db01"
    "000004007600e0010000ef0100002e6c6f636b73000000000028010000000000000006a9fc90ffffffff480100"
    "001700760060010000630100002f73797374656d2f70726f78792f687474702f686f73740000007370726f7879"
    "2f0000000500000007000000020000006d6f6465000000006d616e75616c000073706f7274000000380c000000"
    "6973797374656d2f00000001000000687474702f00000008000000030000002f0000000400000069676e6f7265"
    "2d686f7374732e696e7472616e65742e74657374000f006173686f737400636f6d70616e792e74657374000073");

TEST(Dconf, isRead) {
    EXPECT_EQ(host::readDconf(database, "/system/proxy/"),
              (Values{{"/system/proxy/mode", "manual"},
                      {"/system/proxy/ignore-hosts", "localhost\n.corp.test\n"},
                      {"/system/proxy/http/host", "web.test"},
                      {"/system/proxy/https/host", "10.0.0.5"},
                      {"/system/proxy/https/port", "8080"}}));
    EXPECT_EQ(host::readDconf(database, "/system/proxy/http/").size(), 1u);
}

TEST(Dconf, tellsWhatIsLocked) {
    EXPECT_EQ(host::locksInDconf(companys, "/system/"), (Values{{"/system/proxy/http/host", ""}}));
    EXPECT_EQ(host::locksInDconf(companys, "/org/"), Values());
    EXPECT_EQ(host::locksInDconf(database, "/"), Values());
}

// Any user can write what he likes there.
TEST(Dconf, mayBeBroken) {
    for (size_t size = 0; size < database.size(); ++size)
        host::readDconf(database.substr(0, size), "/");
    for (size_t at = 8; at < database.size(); ++at) {
        for (const char byte : {'\0', '\1', '\x7F', '\xFF'}) {
            std::string broken = database;
            broken[at] = byte;
            host::readDconf(broken, "/");
        }
    }
}

// A file of some megabytes can name one long value a hundred thousand times.
TEST(Dconf, takesNoMoreThanItsFile) {
    const auto numbers = [](std::initializer_list<uint32_t> all) {
        std::string bytes;
        for (const uint32_t number : all)
            bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
        return bytes;
    };
    constexpr uint32_t items = 1000, table = 24, texts = table + 8 + items * 24, value = 10000;
    std::string file = "GVariant" + numbers({0, 0, table, texts, 0, 0});
    for (uint32_t size = 1; size <= items; ++size)
        file += numbers({0, ~0u, texts, uint32_t('v') << 16 | size, texts, texts + value});
    file += std::string(value - 2, '/') + std::string("\0s", 2);

    size_t size = 0;
    for (const auto& [key, text] : host::readDconf(file, "/"))
        size += key.size() + text.size();
    EXPECT_GT(size, value);
    EXPECT_LT(size, 101 * value);
}

// A user whose home is the test's own folder, which takes root.
class DesktopProxySettings : public testing::Test {
protected:
    DesktopProxySettings() { std::filesystem::create_directories(m_folder + "dconf"); }

    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "needs root to be a user with another home";
        host::User user = host::currentUser();
        user.home = m_machine.path() + "home";
        m_himself.emplace(user);
    }

    static std::string describe() {
        std::string text;
        for (const host::ProxySettings& each : host::desktopProxySettings())
            text += each.proxy + " " + each.bypass + " " + each.pacUrl +
                    (each.autoDetect ? "?" : "") + "\n";
        return text;
    }

    host::TestHost m_machine;
    const std::string m_folder = m_machine.path() + "home/.config/";
    std::optional<host::ActingAs> m_himself;
};

TEST_F(DesktopProxySettings, areAnAdministratorsUnlessTheUserHasOthers) {
    m_machine.system("/etc/dconf/db/company", companys);
    EXPECT_EQ(describe(), "");
    m_machine.system("/etc/dconf/profile/user",
                     "user-db:user\nsystem-db:missing\nsystem-db:company # all\n");
    EXPECT_EQ(describe(), "http=company.test:3128; *.intranet.test \n");
    std::ofstream(m_folder + "dconf/user") << database;
    EXPECT_EQ(describe(), "http=company.test:3128;https=10.0.0.5:8080; localhost;*.corp.test \n");
}

TEST_F(DesktopProxySettings, areThoseOfGnomeAndKde) {
    EXPECT_EQ(describe(), "");
    std::ofstream(m_folder + "dconf/user") << database;
    const std::string kde =
        "[Proxy Settings][$Version]\nProxyType=0\n[Proxy Settings]\n"
        "NoProxyFor=localhost,.corp.test\nProxy Config Script=http://pac/\n"
        "httpProxy=http://web.test 3128\nsocksProxy=\nProxyType=";
    const auto describeWith = [&](const std::string& type) {
        std::ofstream(m_folder + "kioslaverc") << kde << type << "\n[Other]\nProxyType=9\n";
        return describe();
    };
    const std::string gnome = "http=web.test:8080;https=10.0.0.5:8080; localhost;*.corp.test \n";
    EXPECT_EQ(describeWith("0"), gnome);
    EXPECT_EQ(describeWith("1"), gnome + "http=http://web.test:3128; localhost;*.corp.test \n");
    EXPECT_EQ(describeWith("2"), gnome + "  http://pac/\n");
    EXPECT_EQ(describeWith("3"), gnome + "  ?\n");
    EXPECT_EQ(describeWith("3\n" + std::string(1 << 20, '\n')), gnome)
        << "nobody has so many settings";
}

}  // namespace
