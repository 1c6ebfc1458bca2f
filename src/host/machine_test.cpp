#include "host/machine.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "host/files.h"
#include "host/testing.h"

using namespace host;
using testing::IsEmpty;
using testing::Not;

TEST(Machine, AnswersFromTheSystem) {
    TestHost machine;
    machine.system("/etc/os-release", "NAME=\"Debian\"\nPRETTY_NAME=\"Debian 12\"\n");
    machine.system("/etc/machine-info", "PRETTY_HOSTNAME='Till 7'\n");
    machine.system("/etc/locale.conf", "LANG=de_DE.UTF-8\n");
    EXPECT_EQ(osType(), 0x14180101u);
    EXPECT_EQ(osName(), "Debian 12");
    EXPECT_EQ(serverComment(), "Till 7");
    EXPECT_EQ(language(LanguageOf::System), "de_DE.UTF-8");
    EXPECT_THAT(computerName(), testing::MatchesRegex("[^a-z.]{1,15}"));
    EXPECT_THAT(dnsName(), Not(IsEmpty()));
    EXPECT_GT(uptime().count(), 0);
    for (const auto& [mountPoint, used] : fixedDrives())
        EXPECT_THAT(std::stoi(used), testing::AllOf(testing::Ge(0), testing::Le(100)));
}

TEST(Machine, FactsComeFirst) {
    TestHost machine;
    machine.set({{"osType", "0x14110102"},
                 {"computerName", "PC7"},
                 {"workgroup", "SHOP"},
                 {"uptime", 599},
                 {"drives", {{"/", 42}}}});
    EXPECT_EQ(osType(), 0x14110102u);
    EXPECT_EQ(computerName(), "PC7");
    EXPECT_EQ(uptime().count(), 599);
    EXPECT_EQ(fixedDrives(), (std::map<std::string, std::string>{{"/", "42"}}));
    EXPECT_EQ(membership().workgroup, "SHOP");
    ASSERT_EQ(replaceFile(machine.path() + "directory.json", R"({"domain": "CORP"})"), 0u);
    EXPECT_EQ(membership().domain, "CORP");
    EXPECT_EQ(membership().workgroup, "");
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
