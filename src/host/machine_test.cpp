#include "host/machine.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/mount.h>
#include <sys/socket.h>

#include <chrono>

#include "host/descriptor.h"
#include "host/files.h"
#include "host/test_network.h"
#include "host/testing.h"

using namespace host;
using testing::IsEmpty;
using testing::Not;

TEST(Machine, AnswersFromTheSystem) {
    TestHost machine;
    machine.system("/etc/os-release", "NAME=\"Debian\"\nPRETTY_NAME=\"Debian 12\"\n");
    machine.system("/etc/machine-info", "PRETTY_HOSTNAME=\"Anna's \\\"Till\\\" 7\"\n");
    machine.system("/etc/samba/smb.conf", "[global]\n; a comment\n Workgroup = SHOP\n[print$]\n");
    machine.system("/etc/locale.conf", "LANG=de_DE.UTF-8\n");
    EXPECT_EQ(osType(), 0x14180101u);
    EXPECT_EQ(osName(), "Debian 12");
    EXPECT_EQ(serverComment(), "Anna's \"Till\" 7");
    EXPECT_EQ(membership().workgroup, "SHOP");
    EXPECT_EQ(language(LanguageOf::System), "de_DE.UTF-8");
    EXPECT_THAT(computerName(), testing::MatchesRegex("[^a-z.]+"));
    EXPECT_THAT(dnsName(), Not(IsEmpty()));
    EXPECT_GT(uptime().count(), 0);
}

TEST(Machine, FactsComeFirst) {
    TestHost machine;
    machine.set({{"osType", "0x14110102"},
                 {"computerName", "PC7"},
                 {"workgroup", "SHOP"},
                 {"uptime", 599}});
    EXPECT_EQ(osType(), 0x14110102u);
    EXPECT_EQ(computerName(), "PC7");
    EXPECT_EQ(uptime().count(), 599);
    EXPECT_EQ(membership().workgroup, "SHOP");
    ASSERT_EQ(replaceFile(machine.path() + "directory.json", R"({"domain": "CORP"})"), 0u);
    EXPECT_EQ(membership().domain, "CORP");
    EXPECT_EQ(membership().workgroup, "");
    for (const char* damaged : {"", "{\"dom", "[]", R"({"domain": 7})"}) {
        ASSERT_EQ(replaceFile(machine.path() + "directory.json", damaged), 0u);
        EXPECT_EQ(membership().workgroup, "SHOP") << damaged;
    }
}

TEST(Machine, IsKnownByAllOfItsNameOrByWhatNetbiosCarries) {
    TestHost machine;
    machine.set({{"computerName", "IP-172-31-12-133"}});
    EXPECT_TRUE(isComputerName("ip-172-31-12-133"));
    EXPECT_TRUE(isComputerName("IP-172-31-12-13"));
    EXPECT_FALSE(isComputerName("IP-172-31-12-134"));
}

TEST(Machine, DoesntWaitLongForASilentDnsServer) {
    const TestHost machine;
    const TestNetwork network;
    const std::string servers = machine.path() + "resolv.conf";
    ASSERT_EQ(replaceFile(servers, "nameserver 127.0.0.1\n"), 0u);
    if (!network || unshare(CLONE_NEWNS | CLONE_NEWUTS) != 0 ||
        mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount(servers.c_str(), "/etc/resolv.conf", "", MS_BIND, nullptr) != 0)
        GTEST_SKIP() << network.reason;
    ASSERT_EQ(sethostname("pc7", 3), 0);
    const Descriptor silent(socket(AF_INET, SOCK_DGRAM, 0));
    const sockaddr_in port{AF_INET, htons(53), {htonl(INADDR_LOOPBACK)}, {}};
    ASSERT_EQ(bind(silent.get(), reinterpret_cast<const sockaddr*>(&port), sizeof port), 0);

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(dnsName(), "pc7");
    EXPECT_EQ(dnsName(), "pc7");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
}

TEST(Machine, LoadIsThatSinceTheLastQuestion) {
    TestHost machine;
    CpuTimes sample;
    machine.system("/proc/stat", "cpu  100 0 100 700 100 0 0 0 0 0\ncpu0 1 2 3\n");
    EXPECT_EQ(cpuLoad(sample), 0);
    machine.system("/proc/stat", "cpu  120 5 105 765 105 0 0 0 0 0\n");
    EXPECT_DOUBLE_EQ(cpuLoad(sample), 30);
    EXPECT_EQ(cpuLoad(sample), 0);
    machine.system("/proc/stat", "cpu  120 5 105 865 90 0 0 0 0 0\n");
    EXPECT_EQ(cpuLoad(sample), 0);
}
