#include "host/accounts/accounts.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include "host/accounts/password.h"
#include "host/accounts/testing.h"
#include "host/process.h"
#include "host/root.h"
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
    const size_t record = 292;
    std::string logons(1002 * record, '\0');
    logons.replace(1001 * record, 4, "\x80\x7e\x01\x65");
    m_machine.system("/var/log/lastlog", logons);

    const auto page = host::LocalAccounts(".").page(0, 10);
    ASSERT_EQ(page->entries.size(), 2u);
    EXPECT_EQ(page->entries[0].flags, 0u);
    const auto alice = host::LocalAccounts("LOCALHOST").account("alice");
    EXPECT_EQ(alice->fullName, "Alice Ames");
    EXPECT_EQ(alice->comment, "Head of sales");
    EXPECT_EQ(alice->userId, "S-1-22-1-1001");
    EXPECT_EQ(alice->flags, host::NormalAccount | host::Disabled);
    EXPECT_GT(alice->passwordAge, 0u);
    EXPECT_EQ(alice->lastLogon, 0x65017e80u);
    EXPECT_EQ(host::LocalAccounts(".").account("daemon")->lastLogon, 0u);
    EXPECT_THAT(*host::LocalAccounts(".").groupsOf("alice"), ElementsAre("alice", "sales"));

    EXPECT_EQ(host::LocalAccounts(".").account("bob").code(), Error::UserUnknown);
    EXPECT_EQ(host::LocalAccounts("other").account("alice").code(), Error::OtherComputer);
}

TEST_F(Accounts, getANewPassword) {
    useAccounts(m_machine, {{"alice", 1001}, {"al", 1002, "!"}});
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
    ASSERT_EQ(host::setAccountLocked("alice", true), Error::None);
    EXPECT_TRUE(host::LocalAccounts(".").account("alice")->flags & host::LockedOut);
    ASSERT_EQ(host::setAccountLocked("alice", false), Error::None);
    EXPECT_FALSE(host::LocalAccounts(".").account("alice")->flags & host::LockedOut);
}

}  // namespace
