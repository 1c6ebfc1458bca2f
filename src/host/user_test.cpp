#include "host/user.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "host/access.h"
#include "host/descriptor.h"
#include "host/files.h"
#include "host/root.h"
#include "host/test_logons.h"

using namespace host;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const User someone = {12345, 23456, "someone", "/home/someone", "/bin/sh"};

struct stat statusOf(const std::string& path) {
    struct stat status = {};
    EXPECT_EQ(stat(path.c_str(), &status), 0) << path;
    return status;
}

}  // namespace

TEST(User, IdsHaveATextAndABinaryForm) {
    TestHost machine;
    EXPECT_EQ(userId(0), "S-1-5-18");
    EXPECT_EQ(userId(1000), "S-1-22-1-1000");
    EXPECT_EQ(userFromId("S-1-5-18")->uid, 0u);
    EXPECT_EQ(userFromId("S-1-22-1-4000000000").code(), Error::AccountUnknown);
    EXPECT_EQ(userFromId("S-1-22-1-0x").code(), Error::AccountUnknown);
    machine.set({{"userIds", {{"0", "S-1-22-1-1000"}}}});
    EXPECT_EQ(userId(0), "S-1-22-1-1000");
    EXPECT_EQ(userFromId("S-1-22-1-1000")->uid, 0u);

    EXPECT_THAT(userIdBytes("S-1-22-1-1000"),
                ElementsAre(1, 2, 0, 0, 0, 0, 0, 22, 1, 0, 0, 0, 0xE8, 3, 0, 0));
    for (const char* malformed : {"", "S-1-", "S-1-5-", "S-2-5-18", "S-1-5-4294967296", "S-1-5-x"})
        EXPECT_THAT(userIdBytes(malformed), IsEmpty()) << malformed;
}

TEST(User, IsRecentWhenHeHasLoggedOn) {
    TestHost machine;
    EXPECT_TRUE(recentUsers().empty());
    const auto names = [] {
        std::vector<std::string> found;
        for (const User& user : recentUsers())
            found.push_back(user.name);
        return found;
    };
    useLogons(machine, {"daemon", "root", "bin", "nobody-any-more", "root"});
    EXPECT_THAT(names(), ElementsAre("root", "bin", "daemon"));

    std::vector<std::string> crowd = {"daemon"};
    for (int i = 0; i < 1000; ++i)
        crowd.push_back("gone" + std::to_string(i));
    crowd.push_back("bin");
    useLogons(machine, crowd);
    EXPECT_THAT(names(), ElementsAre("bin"));
    EXPECT_EQ(recentUsers(10'000).size(), 2u);

    // Not every log-on is on the system's record.
    rememberUser(userId(userNamed("daemon")->uid));
    machine.set({{"sessions", {{{"id", 2}, {"user", "sys"}}}}});
    EXPECT_THAT(names(), ElementsAre("sys", "daemon", "bin"));
}

TEST(User, AnswersForHisSubordinatesButNotForWhomALogOnKnows) {
    TestHost machine;
    machine.system("/etc/subuid", "lea:100000:65536\n");
    EXPECT_EQ(accountableUser(1000), "S-1-22-1-1000");
    EXPECT_EQ(accountableUser(100'005), "lea");
    machine.system("/run/systemd/users/100005", "");
    EXPECT_EQ(accountableUser(100'005), "S-1-22-1-100005");
    EXPECT_EQ(accountableUser(100'006), "lea");
}

TEST(User, ActsForAnotherOnOneThreadOnly) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can act for others";
    TestHost machine;
    const std::string secret = machine.path() + "secret";
    ASSERT_EQ(replaceFile(secret, "x", AccessRule::ownerOnly()), 0u);
    {
        const ActingAs acting(someone);
        EXPECT_EQ(currentUid(), someone.uid);
        EXPECT_EQ(readFile(secret).code(), Error::NotAllowed);
        const auto own = statusOf(folder(Folder::Temp));
        EXPECT_EQ(own.st_uid, someone.uid);
        EXPECT_EQ(own.st_gid, someone.gid);
        EXPECT_EQ(statusOf(userRoot(someone.uid)).st_mode & 0777, 0700u);

        std::thread([&] {
            EXPECT_EQ(currentUid(), someone.uid);
            actForProcess();
            EXPECT_EQ(currentUid(), 0u);
            EXPECT_TRUE(readFile(secret));
        }).join();
        {
            const ActingAs nested(userOf(0));
            EXPECT_TRUE(readFile(secret));
        }
        EXPECT_EQ(readFile(secret).code(), Error::NotAllowed);
    }
    EXPECT_EQ(currentUid(), 0u);
    EXPECT_TRUE(readFile(secret));
}

TEST(AccessRule, KeepsWhoMayReadAndWhoOwns) {
    const uid_t ordinary = userFromId("S-1-22-1-1") ? 1 : 0;
    const struct {
        const char* sddl;
        mode_t file, folder, pipe;
        uid_t owner;  // when root applies it
    } cases[] = {
        {"O:SYG:SYD:PAI(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICI;GXGR;;;BU)", 0644, 0755, 0666, 0},
        {"O:SYG:SYD:PAI(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)", 0600, 0700, 0600, 0},
        {"D:P(A;OICI;FA;;;SY)(A;OICI;FA;;;S-1-22-1-1)", 0600, 0700, 0600, ordinary},
        {"D:P(A;OICI;FA;;;S-1-22-1-1)(A;;GR;;;WD)", 0644, 0755, 0666, 0},
        {"D:P(A;OICIIO;GA;;;BU)", 0600, 0700, 0600, 0},  // for things below it only
        {"D:P(D;;GA;;;AU)(A;;GR;;;WD)", 0600, 0700, 0600, 0},
        {"D:(D;;GA;;;BG)(D;;GA;;;AN)(A;;GR;;;AU)(A;;GA;;;LA)", 0644, 0755, 0666, 0},
    };
    TestHost machine;
    const Descriptor folder(open(machine.path().c_str(), O_RDONLY));
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.sddl);
        const auto rule = AccessRule::parse(expected.sddl);
        ASSERT_TRUE(rule);
        const std::string path = machine.path() + "file";
        ASSERT_EQ(replaceFile(path, "", *rule), 0u);
        EXPECT_EQ(statusOf(path).st_mode & 0777, expected.file);
        EXPECT_EQ(rule->pipeMode(), expected.pipe);
        EXPECT_EQ(statusOf(path).st_uid, geteuid() == 0 ? expected.owner : geteuid());
        ASSERT_EQ(rule->applyTo(folder.get()), 0u);
        EXPECT_EQ(statusOf(machine.path()).st_mode & 0777, expected.folder);
        ASSERT_EQ(fchown(folder.get(), geteuid(), -1), 0);
    }
}

TEST(AccessRule, RefusesWhatItDoesNotUnderstand) {
    TestHost machine;
    for (const char* sddl : {"", "O:SY", "O:XXD:P(A;;FA;;;SY)", "D:P(A;OICI;FA;;;%SID%)",
                             "D:P(A;OICI;FA;;SY)", "D:P(A;OICI;FA;;;SY", "D:P(A;OICI;FA;;;SY)x"})
        EXPECT_EQ(AccessRule::parse(sddl).code(), Error::BadAccessRule) << sddl;
}
