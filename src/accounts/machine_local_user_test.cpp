#include "accounts/machine_local_user.h"

#include <gtest/gtest.h>

#include "accounts/netscan_error.h"
#include "host/accounts/accounts.h"
#include "host/accounts/testing.h"
#include "host/files.h"

using netscan::MachineLocalUser;
using netscan::MachineLocalUserInfo;

namespace {

class LocalUsers : public testing::Test {
protected:
    std::vector<std::string> names() {
        std::vector<std::string> found;
        EXPECT_TRUE(MachineLocalUser(".").forEach([&](MachineLocalUserInfo&& user) {
            found.push_back(user.name);
            return true;
        }));
        return found;
    }

    host::TestHost m_machine;
};

TEST_F(LocalUsers, comeInTheirOrderWithoutTheSystems) {
    std::vector<std::string> expected;
    std::vector<host::TestAccount> accounts;
    for (int i = 0; i < 253; ++i) {
        const bool isSystem = i == 0 || i == 99 || i == 200;
        const std::string name = "user" + std::to_string(i);
        accounts.push_back({name, isSystem ? 100 + i : 1000 + i});
        if (!isSystem)
            expected.push_back(name);
    }
    useAccounts(m_machine, accounts);
    EXPECT_EQ(names(), expected);
}

TEST_F(LocalUsers, areFoundBehindAPageOfTheSystems) {
    std::vector<host::TestAccount> accounts;
    for (int i = 0; i < 150; ++i)
        accounts.push_back({"system" + std::to_string(i), 100 + i});
    accounts.push_back({"alice", 1000});
    useAccounts(m_machine, accounts);
    EXPECT_EQ(names(), std::vector<std::string>{"alice"});
}

TEST_F(LocalUsers, endWithAnEmptyPage) {
    m_machine.set({{"fail", {{"accounts.page", 234}}}});
    EXPECT_EQ(names(), std::vector<std::string>());
}

TEST_F(LocalUsers, reportWhatFails) {
    useAccounts(m_machine, {{"alice", 1000}, {"bob", 1001}});
    m_machine.set({{"fail", {{"accounts.account", {5, 0}}}}});
    std::string seen;
    const MachineLocalUser users(".");
    const auto note = [&](MachineLocalUserInfo&& user) { return seen += user.name, true; };
    EXPECT_TRUE(users.forEach(note, [&](std::system_error&& error) {
        seen += std::string(error.what()).substr(0, 11) + ",";
        return true;
    }));
    EXPECT_EQ(seen, "getUserInfo,bob");

    seen.clear();
    host::replaceFile(m_machine.path() + "accounts.json", R"({"bob": {"lastLogon": "today"}})");
    EXPECT_TRUE(users.forEach(note));
    EXPECT_EQ(seen, "alice");

    int errors = 0;
    EXPECT_FALSE(users.forEach(
        note,
        [&](std::system_error&& error) {
            return error.code().value() != netscan::OperationCanceled || ++errors == 0;
        },
        [] { return true; }));
    EXPECT_EQ(errors, 1);

    m_machine.set({{"fail", {{"accounts.page", 5}}}});
    EXPECT_THROW(users.forEach(note), std::system_error);
}

}  // namespace
