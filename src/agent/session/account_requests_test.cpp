#include "agent/session/account_requests.h"

#include "agent/session/testing.h"
#include "host/accounts/accounts.h"
#include "host/accounts/password.h"
#include "host/accounts/testing.h"
#include "host/clock.h"
#include "host/files.h"
#include "platform/base64.h"
#include "text/strings.h"

using nlohmann::json;

namespace {

class Accounts : public harlen::SessionTest {
protected:
    static std::vector<host::TestAccount> people(int count) {
        std::vector<host::TestAccount> accounts;
        for (int i = 0; i < count; ++i)
            accounts.push_back({"user" + std::to_string(i), 1000 + i, i == 7 ? "!x" : "x"});
        return accounts;
    }

    const std::string m_discover = "send thinAccountDiscovery jobId=JOB";
};

TEST_F(Accounts, areToldOneByOne) {
    useAccounts(m_machine, people(250));
    m_appliance.once("thinAccountDiscoveryAccount", {"cut"});
    logIn();
    m_appliance.tell({m_discover});
    EXPECT_EQ(m_agent.next(), "disconnected");
    m_appliance.wait("closed");

    logIn();
    m_appliance.tell({m_discover});
    for (int i = 0; i < 250; ++i) {
        const json account = m_appliance.wait("thinAccountDiscoveryAccount");
        EXPECT_EQ(account["jobId"], "JOB");
        EXPECT_EQ(account["accountName"], "user" + std::to_string(i));
        EXPECT_EQ(account["sid"], "S-1-22-1-" + std::to_string(1000 + i));
        EXPECT_EQ(account["isEnabled"], i != 7);
        EXPECT_EQ(account["lastLogon"], 0);
        EXPECT_NEAR(account["passwordSet"].get<int>(), 19000 * 86400, 1);
    }
    const json result = m_appliance.wait("thinAccountDiscoveryResult");
    EXPECT_EQ(result["count"], 250);
    EXPECT_EQ(result["message"], "");
}

TEST_F(Accounts, mayBeOutOfReach) {
    useAccounts(m_machine, people(2));
    logIn();
    const std::pair<json, const char*> cases[] = {
        {{{"domainController", true}}, "Cannot obtain local accounts from Domain Controller"},
        {{{"domainController", false}, {"fail", {{"accounts.page", 5}}}},
         "Failed to get local user information."},
        {{{"domainController", false}, {"fail", {{"accounts.account", 5}}}},
         "Failed to get local user information."},
    };
    for (const auto& [facts, message] : cases) {
        m_machine.set(facts);
        m_appliance.tell({m_discover});
        const json result =
            m_appliance.wait({"thinAccountDiscoveryAccount", "thinAccountDiscoveryResult"});
        EXPECT_EQ(result["message"], message);
        EXPECT_EQ(result["count"], 0);
    }
}

TEST_F(Accounts, getNewPasswords) {
    useAccounts(m_machine, {{"alice", 1000}});
    lockOut(m_machine, "alice");
    const std::string request = "{00112233-4455-6677-8899-AABBCCDDEEFF}";
    const auto rotate = [&](const char* accounts) {
        m_appliance.tell(
            {json{{"send", "thinEphemeralCertificateGet"}, {"requestId", request}}.dump()});
        const json reply = m_appliance.wait("thinEphemeralCertificateGot");
        EXPECT_EQ(reply["error"], "");
        EXPECT_THAT(base64Decode(reply["certificate"].get<std::string>()),
                    testing::HasSubstr("00112233445566778899aabbccddeeff"));
        m_appliance.tell({json{{"rotate", json::parse(accounts)}, {"requestId", request}}.dump()});
        return m_appliance.wait("thinAccountRotateResult");
    };
    logIn();
    json result = rotate(R"({"7": {"username": "alice", "password": "new; secret"},
                             "3": {"username": "nobody", "password": "x"}})");
    EXPECT_EQ(result["requestId"], request);
    EXPECT_EQ(result["error"], "");
    EXPECT_EQ(result["failures"], json({{"3", "Error while rotating credentials."}}));
    const std::string shadow = *host::readFile(m_machine.path() + "system/etc/shadow");
    EXPECT_TRUE(host::isPassword(u"new; secret", splitAny(shadow, ":")[1]));
    EXPECT_FALSE(host::LocalAccounts(".").account("alice")->flags & host::LockedOut);
    EXPECT_FALSE(m_log.contains("new; secret"));

    // Each certificate is for one time only: the same again gets no answer, the next does.
    m_appliance.tell({"repeat"});
    EXPECT_EQ(rotate("{}")["error"], "Rotation with empty set of credentials.");
}

// The appliance gives all of them new passwords.
class Rotation : public Accounts {
protected:
    void begin(int count) {
        const std::string request = "00112233445566778899aabbccddeeff";
        useAccounts(m_machine, people(count));
        json accounts;
        for (int i = 0; i < count; ++i)
            accounts[std::to_string(i)] = {{"username", "user" + std::to_string(i)},
                                           {"password", "x"}};
        m_appliance.tell({"send thinEphemeralCertificateGet requestId=" + request});
        m_appliance.wait("thinEphemeralCertificateGot");
        m_appliance.tell({json{{"rotate", accounts}, {"requestId", request}}.dump()});
        host::waitUntil({{}}, [&](auto) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return m_log.contains("Rotation for account user0");
        });
    }
    auto lock() { return host::FileLock::take(m_machine.path() + "system/etc/.pwd.lock", {}); }
};

TEST_F(Rotation, doesntKeepTheSessionWhenOthersLockTheAccounts) {
    useAccounts(m_machine, {});
    const auto lock = this->lock();
    logIn();
    begin(20);
    m_appliance.tell({"cut"});
    EXPECT_EQ(m_agent.next({std::chrono::seconds(14)}), "disconnected");
}

TEST_F(Rotation, stopsWhenNobodyCanBeTold) {
    logIn();
    begin(300);
    m_appliance.tell({"cut"});
    EXPECT_EQ(m_agent.next(), "disconnected");
    EXPECT_FALSE(m_log.contains("Rotation for account user99"));
}

TEST_F(Rotation, isAnsweredWhenTheAgentEnds) {
    std::optional<harlen::HarlenClientProtocolThread> session(m_agent);
    session->start();
    session->requestConnect(m_appliance.host());
    m_appliance.wait("thinHarlenAuthenticate");
    constexpr int count = 100;
    begin(count);
    session.reset();
    const json failures = m_appliance.wait({"thinAccountRotateResult", "closed"}).at("failures");
    EXPECT_GT(failures.size(), 0u);
    EXPECT_LT(failures.size(), size_t(count));
    const auto lines = splitAny(*host::readFile(m_machine.path() + "system/etc/shadow"), "\n");
    for (int i = 0; i < count; ++i) {
        const bool hasNewPassword = splitAny(lines[i], ":")[1].find('$') != std::string::npos;
        EXPECT_EQ(hasNewPassword, !failures.contains(std::to_string(i))) << i;
    }
}

TEST_F(Rotation, leavesNoOtherRequestUnanswered) {
    useAccounts(m_machine, {});
    std::optional lock = this->lock();
    logIn();
    begin(1);
    constexpr int count = 1000;
    m_appliance.tell(std::vector(count, m_discover));
    const auto message = [this] {
        return m_appliance.wait({"thinAccountDiscoveryResult", "closed"}).at("message");
    };
    EXPECT_EQ(message(), "Too many requests about accounts.");
    lock.reset();
    for (int i = 1; i < count; ++i)
        ASSERT_EQ(message(), "");
}

TEST_F(Rotation, keepsAPassiveAgentConnected) {
    useAccounts(m_machine, {});
    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key=",
                      "send thinHarlenConfigUpdate 'configuration=ct=2'"});
    std::optional lock = this->lock();
    logIn();
    begin(1);
    host::shiftClocks(std::chrono::seconds(0), std::chrono::seconds(11));
    EXPECT_EQ(m_agent.next({std::chrono::seconds(1)}), "");
    lock.reset();
    EXPECT_EQ(m_appliance.wait({"thinAccountRotateResult", "closed"})["event"],
              "thinAccountRotateResult");
    host::shiftClocks(std::chrono::seconds(0), std::chrono::seconds(11));
    EXPECT_EQ(m_agent.next(), "disconnected");
}

TEST_F(Accounts, haveTheirAnswersBeforeAPassiveAgentLeaves) {
    m_appliance.once("thinHarlenAuthenticate",
                     {"send thinHarlenAuthenticateSuccess key=",
                      R"(send thinHarlenConfigUpdate 'configuration=ct=2;sattr=cn\;')",
                      "send thinEphemeralCertificateGet requestId=00112233445566778899aabbccddeeff",
                      "send thinHarlenRequestStatsUpdate"});
    logIn();
    EXPECT_EQ(m_appliance.wait({"thinEphemeralCertificateGot", "closed"})["error"], "");
    EXPECT_EQ(m_agent.next(), "disconnected");
}

}  // namespace
