#include "host/root.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "host/files.h"
#include "host/testing.h"

using namespace host;
using testing::HasSubstr;

TEST(Root, RefusesOneThatOthersCanChangeForRoot) {
    TestHost machine;
    EXPECT_EQ(ownRoot(), machine.path());
    chmod(machine.path().c_str(), 0777);
    if (geteuid() != 0) {
        EXPECT_EQ(ownRoot(), machine.path());
        return;
    }
    EXPECT_THROW(ownRoot(), std::runtime_error);
    EXPECT_THROW(machineFacts(), std::runtime_error);
}

TEST(Root, OthersGetInWhateverTheUmask) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root makes folders for others";
    TestHost machine;
    const mode_t previous = umask(077);
    const std::string common = folder(Folder::CommonData);
    const std::string own = folder(Folder::UserData);
    umask(previous);
    const auto permissions = [](const std::string& path) {
        return std::filesystem::status(path).permissions();
    };
    EXPECT_EQ(permissions(common), std::filesystem::perms(0755));
    EXPECT_EQ(permissions(machine.path() + "user"), std::filesystem::perms(0755));
    EXPECT_EQ(permissions(own), std::filesystem::perms(0700));
}

TEST(Root, FactsFollowTheFile) {
    TestHost machine;
    EXPECT_EQ(fact<int>("uptime"), std::nullopt);
    machine.set({{"uptime", 1}});
    EXPECT_EQ(fact<int>("uptime"), 1);
    machine.set({{"uptime", 2}});
    EXPECT_EQ(fact<int>("uptime"), 2);

    machine.set({{"uptime", "soon"}});
    EXPECT_THROW(fact<int>("uptime"), std::runtime_error);
    ASSERT_EQ(replaceFile(machine.path() + "machine.json", "{\"uptime\": "), 0u);
    EXPECT_THROW(fact<int>("uptime"), std::runtime_error);
}

TEST(Root, FixturesStandForTheSystemsFiles) {
    TestHost machine;
    machine.system("/etc/motd", "hello");
    EXPECT_EQ(*readFile(systemPath("/etc/motd")), "hello");
    EXPECT_EQ(readFile(systemPath("/etc/passwd")).code(), 2u);

    std::filesystem::remove_all(machine.path() + "system");
    EXPECT_EQ(systemPath("/etc/passwd"), "/etc/passwd");
}

TEST(Error, FailuresCanBeForcedCallByCall) {
    TestHost machine;
    EXPECT_EQ(forcedFailure("session.user"), std::nullopt);
    machine.set({{"fail", {{"session.user", "0x3F0"}, {"screen.grab", {0, 5}}}}});
    EXPECT_EQ(forcedFailure("session.user"), 1008u);
    EXPECT_EQ(forcedFailure("session.user"), 1008u);
    EXPECT_EQ(forcedFailure("screen.grab"), std::nullopt);
    EXPECT_EQ(forcedFailure("screen.grab"), 5u);
    EXPECT_EQ(forcedFailure("screen.grab"), std::nullopt);
}

TEST(Error, TextsOfCodesThatWrapOthersOrAreUnknown) {
    EXPECT_EQ(errorText(0x80070005), errorText(5));
    EXPECT_THAT(errorText(0x80090308), HasSubstr("token"));
    EXPECT_EQ(errorText(7777), "OSError(7777)");
    EXPECT_EQ(errorText(0x8004ABCD), "OSError(0x8004abcd)");
}
