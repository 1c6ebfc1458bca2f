#include "accounts/machine_local_user.h"

#include <gtest/gtest.h>

#include "accounts/endpoint.h"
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
        accounts.push_back({name, isSystem ? 100 + i : 1000 + i, isSystem ? "!" : "x"});
        if (!isSystem)
            expected.push_back(name);
    }
    useAccounts(m_machine, accounts);
    EXPECT_EQ(names(), expected);
}

TEST_F(LocalUsers, areFoundBehindAPageOfTheSystems) {
    std::vector<host::TestAccount> accounts;
    for (int i = 0; i < 150; ++i)
        accounts.push_back({"system" + std::to_string(i), 100 + i, "*"});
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
    EXPECT_TRUE(users.forEach(note));
    EXPECT_EQ(seen, "alicebob");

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

TEST_F(LocalUsers, areToldInUtf8) {
    m_machine.system("/etc/passwd", "j\xFCrgen:x:1000:1000:J\xFCrgen,,,,K\xC3\xB6ln:/:/bin/sh\n");
    m_machine.system("/etc/shadow", "");
    m_machine.system("/etc/group", "j\xFCrgen:x:1000:\n");
    MachineLocalUser(".", true).forEach([](MachineLocalUserInfo&& user) {
        EXPECT_EQ(user.name, "j\uFFFDrgen");
        EXPECT_EQ(user.fullName, "J\uFFFDrgen");
        EXPECT_EQ(user.comment, "K\u00F6ln");
        EXPECT_EQ(user.localGroups, std::vector<std::string>{"j\uFFFDrgen"});
        EXPECT_EQ(user.userId, "S-1-22-1-1000");
        return true;
    });
}

TEST_F(LocalUsers, areAskedOfAnyNameOfThisMachine) {
    useAccounts(m_machine, {{"alice", 1000}});
    m_machine.set({{"computerName", "PC7"},
                   {"dnsName", "pc7.example"},
                   {"interfaces", {{{"name", "eth0"}, {"addresses", {"10.0.0.5/20"}}}}}});
    const std::pair<const char*, bool> names[] = {
        {".", true},        {"localhost", true}, {"pc7", true}, {"PC7.example", true},
        {"10.0.0.5", true}, {"10.0.0.6", false}, {"pc8", false}};
    for (const auto& [name, isOurs] : names) {
        EXPECT_EQ(net::isLocalMachineName(name), isOurs) << name;
        EXPECT_EQ(netscan::ComputerInfo(name).isRemote, !isOurs) << name;
    }
    EXPECT_THROW(MachineLocalUser("pc8").forEach([](auto&&) { return true; }), std::system_error);
}

TEST_F(LocalUsers, areFoundOnAnEndpoint) {
    useAccounts(m_machine, {{"alice", 1000}, {"bob", 1001}});
    host::AbortFlag cancel = false;
    netscan::Endpoint endpoint("LOCALHOST", cancel);
    std::string seen;
    signals::has_slots slots;
    endpoint.eventInfo.connect(&slots, [&](const std::shared_ptr<const netscan::InfoBase>& info) {
        seen += info->name + "@" + info->computer->name;
        EXPECT_EQ(info->kind, netscan::InfoBase::Kind::LocalUser);
    });
    EXPECT_TRUE(endpoint.getInfo());
    EXPECT_EQ(seen, "alice@LOCALHOSTbob@LOCALHOST");

    m_machine.set({{"fail", {{"accounts.account", {5, 0}}}}});
    EXPECT_TRUE(endpoint.getInfo()) << "of the others";
    m_machine.set({{"fail", {{"accounts.account", 5}}}});
    EXPECT_THROW(endpoint.getInfo(), std::system_error);
    cancel = true;
    EXPECT_FALSE(endpoint.getInfo());
}

}  // namespace
