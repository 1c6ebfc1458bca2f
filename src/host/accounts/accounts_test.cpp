#include "host/accounts/accounts.h"

#include <gmock/gmock.h>
#include <lastlog.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include "host/accounts/password.h"
#include "host/accounts/testing.h"
#include "host/clock.h"
#include "host/process.h"
#include "host/root.h"
#include "host/test_logons.h"
#include "text/strings.h"

using host::Error;
using testing::ElementsAre;

namespace {

class Accounts : public testing::Test {
protected:
    std::string shadow() { return *host::readFile(m_machine.path() + "system/etc/shadow"); }

    host::TestHost m_machine;
};

TEST_F(Accounts, areDescribed) {
    m_machine.system("/etc/passwd",
                     "daemon:x:1:1::/:/bin/false\n"
                     "broken line\n"
                     "alice:x:1001:1001:Alice Ames,Room 1,1,2,Head of sales:/home/alice:/bin/sh\n");
    m_machine.system("/etc/shadow", "alice:!$y$hash:19000::::::\n");
    m_machine.system("/etc/group", "alice:x:1001:\nsales:x:50:bob,alice\nother:x:51:alicent\n");
    const size_t record = sizeof(lastlog);
    std::string logons(1002 * record, '\0');
    logons.replace(1001 * record, 4, "\x80\x7e\x01\x65");
    m_machine.system("/var/log/lastlog", logons);
    useLogons(m_machine, {"alice", "daemon"});

    const auto page = host::LocalAccounts(".").page(0, 10);
    ASSERT_EQ(page->entries.size(), 2u);
    EXPECT_EQ(page->entries[0].flags, 0u);
    const auto alice = host::LocalAccounts("LOCALHOST").account("alice");
    EXPECT_EQ(alice->fullName, "Alice Ames");
    EXPECT_EQ(alice->comment, "Head of sales");
    EXPECT_EQ(alice->userId, "S-1-22-1-1001");
    EXPECT_EQ(alice->flags, host::NormalAccount | host::Disabled);
    EXPECT_GT(alice->passwordAge, 0u);
    EXPECT_EQ(host::LocalAccounts(".").lastLogon("alice"), 0x65017e80u);
    EXPECT_EQ(host::LocalAccounts(".").lastLogon("daemon"), 2u) << "at a desktop";
    EXPECT_THAT(*host::LocalAccounts(".").groupsOf("alice"), ElementsAre("alice", "sales"));

    EXPECT_EQ(host::LocalAccounts(".").account("bob").code(), Error::UserUnknown);
    EXPECT_EQ(host::LocalAccounts("other").account("alice").code(), Error::OtherComputer);
}

TEST_F(Accounts, areDisabledByTheirPasswordOrTheirLastDay) {
    const auto today = std::chrono::duration_cast<std::chrono::days>(host::wallTime()).count();
    const struct {
        std::string password, expiry;
        bool isDisabled;
    } cases[] = {{"x", "", false},
                 {"!x", "", true},
                 {"*", "", true},
                 {"x", "1", true},  // as "usermod --expiredate 1" writes it
                 {"x", std::to_string(today), true},
                 {"x", std::to_string(today + 2), false}};
    useAccounts(m_machine, {{"alice", 1001}});
    for (const auto& [password, expiry, isDisabled] : cases) {
        m_machine.system("/etc/shadow",
                         "alice:" + password + ":19000:0:99999:7::" + expiry + ":\n");
        EXPECT_EQ(bool(host::LocalAccounts(".").account("alice")->flags & host::Disabled),
                  isDisabled)
            << password << " " << expiry;
    }
}

TEST_F(Accounts, getANewPassword) {
    useAccounts(m_machine, {{"alice", 1001}, {"al", 1002, "!x"}});
    const std::string before = shadow();

    const std::u16string_view withEnd(u"gr\u00fcn 7\0rest", 11);
    ASSERT_EQ(host::setAccountPassword("al", withEnd), Error::None);
    const auto lines = splitAny(shadow(), "\n");
    EXPECT_EQ(lines[0], splitAny(before, "\n")[0]);
    const std::string hash = splitAny(lines[1], ":")[1];
    EXPECT_EQ(hash[0], '!') << "a disabled account stays disabled";
    EXPECT_TRUE(host::isPassword(u"gr\u00fcn 7", hash.substr(1)));
    EXPECT_FALSE(host::isPassword(u"gr\u00fcn 8", hash.substr(1)));

    EXPECT_EQ(host::setAccountPassword("a", u"x"), Error::UserUnknown);
    for (const char16_t* text : {u"a\nb", u"a\r", u"\x7F"})
        EXPECT_EQ(host::setAccountPassword("al", text), Error::BadParameter);
    EXPECT_NE(shadow().find(hash), std::string::npos);
}

TEST_F(Accounts, areUsableWithTheirFirstPasswordUnlessTheyAreLocked) {
    const struct {
        std::string before;
        bool isUsable;
    } cases[] = {
        {"", true},         // "passwd -d"
        {"!", true},        // "useradd"
        {"!!", true},       // the same elsewhere
        {"*", true},        // "adduser --disabled-password"
        {"!*", false},      // and then "usermod -L"
        {"!$y$x", false},   // "passwd -l"
        {"!!$y$x", false},  // the same elsewhere
    };
    for (const auto& [before, isUsable] : cases) {
        useAccounts(m_machine, {{"alice", 1001, before}});
        ASSERT_EQ(host::setAccountPassword("alice", u"new"), Error::None);
        EXPECT_EQ(host::isPassword(u"new", splitAny(shadow(), ":")[1]), isUsable) << before;
    }
}

TEST_F(Accounts, stayBehindALinkWithTheirHashes) {
    useAccounts(m_machine, {{"alice", 1001}});
    const std::string link = m_machine.path() + "system/etc/shadow";
    const std::string file = m_machine.path() + "system/real";
    ASSERT_EQ(rename(link.c_str(), file.c_str()), 0);
    ASSERT_EQ(chmod(file.c_str(), 0640), 0);
    ASSERT_EQ(symlink("../real", link.c_str()), 0);
    ASSERT_EQ(host::setAccountPassword("alice", u"new"), Error::None);
    struct stat status;
    ASSERT_EQ(lstat(link.c_str(), &status), 0);
    EXPECT_TRUE(S_ISLNK(status.st_mode));
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0640u);
    EXPECT_TRUE(host::isPassword(u"new", splitAny(*host::readFile(file), ":")[1]));
}

TEST_F(Accounts, surviveAKillAtAnyMoment) {
    useAccounts(m_machine, {{"alice", 1001}, {"bob", 1002}});
    for (int round = 0; round < 20; ++round) {
        const pid_t child = fork();
        if (child == 0) {
            for (;;)
                host::setAccountPassword("alice", u"secret");
        }
        usleep(3000 * round);
        kill(child, SIGKILL);
        EXPECT_EQ(host::waitFor(child, {}).code(), Error::None);
        const auto lines = splitAny(shadow(), "\n");
        ASSERT_EQ(lines.size(), 3u);
        EXPECT_EQ(splitAny(lines[0], ":").size(), 9u);
        EXPECT_EQ(lines[1], "bob:x:19000:0:99999:7:::");
    }
}

TEST_F(Accounts, areUnlocked) {
    useAccounts(m_machine, {{"alice", 1001}});
    const auto isLocked = [] {
        return bool(host::LocalAccounts(".").account("alice")->flags & host::LockedOut);
    };
    EXPECT_FALSE(isLocked());
    EXPECT_EQ(host::unlockAccount("alice"), Error::None) << "never failed";
    lockOut(m_machine, "alice");
    EXPECT_TRUE(isLocked());
    EXPECT_EQ(host::unlockAccount("alice"), Error::None);
    EXPECT_FALSE(isLocked());

    // As pam_faillock reads them.
    for (const char* settings :
         {"# dir = /nowhere\n dir = /var/log/faillock \n", "dir=/var/log/faillock# survives\n",
          "dir\t/var/log/faillock # = tab\n", "dir = /var/log/faillock\ndir\ndir = log\n"}) {
        m_machine.system("/etc/security/faillock.conf", settings);
        m_machine.system("/var/log/faillock/alice", "x");
        EXPECT_TRUE(isLocked()) << settings;
        EXPECT_EQ(host::unlockAccount("alice"), Error::None);
        EXPECT_FALSE(isLocked());
    }
}

TEST_F(Accounts, belongToPeopleOrToTheSystem) {
    const std::string hash = "ab01FAX.bQRSU";  // of the oldest and shortest kind
    const struct {
        int uid;
        std::string password;
        bool isNormal;
    } cases[] = {
        {0, "*", true},      {1, "*", false},     {999, "!", false},   {1000, "!", true},
        {59999, "!", true},  {60000, "!", false}, {64000, "*", false}, {65534, "*", false},
        {65535, "*", false}, {65536, "*", true},  {101, "!*", false},  // of systemd
        {102, "", false},    {103, "!!", false},  {104, hash, true},   {105, "!" + hash, true},
        {106, "x", false},   {107, "NP", false},  // of pwconv and of other systems
    };
    std::vector<host::TestAccount> accounts;
    for (const auto& [uid, password, isNormal] : cases)
        accounts.push_back({"u" + std::to_string(uid), uid, password});
    useAccounts(m_machine, accounts);
    host::LocalAccounts local(".");
    const auto page = local.page(0, 100);
    for (size_t i = 0; i < std::size(cases); ++i) {
        const auto& [uid, password, isNormal] = cases[i];
        EXPECT_EQ(page->entries.at(i).flags == host::NormalAccount, isNormal) << uid;
        EXPECT_EQ(bool(local.account(accounts[i].name)->flags & host::NormalAccount), isNormal);
    }
}

}  // namespace
