#include "accounts/credential_actions.h"

#include <gtest/gtest.h>

#include "accounts/netscan_error.h"
#include "host/accounts/accounts.h"
#include "host/accounts/password.h"
#include "host/accounts/testing.h"
#include "host/files.h"
#include "host/root.h"
#include "log/testing.h"
#include "security/testing.h"
#include "text/strings.h"

using netactions::ADConnectionType;
using netactions::CredentialActions;
using netactions::Username;
using nlohmann::json;

namespace {

SecureBuffer password(std::u16string text = u"new secret") {
    return SecureBuffer::fromBytes(text.data(), (text.size() + 1) * sizeof(char16_t));
}

class CredentialActionsTest : public testing::Test {
protected:
    CredentialActionsTest() { useAccounts(m_machine, {{"svc", 1001}}); }

    std::string hashOfService() {
        return splitAny(*host::readFile(m_machine.path() + "system/etc/shadow"), ":")[1];
    }

    host::TestHost m_machine;
    const tavlo::Capture m_log{tavlo::Category::NETSCAN};
};

TEST_F(CredentialActionsTest, setsAPasswordAndEndsALockOut) {
    lockOut(m_machine, "svc");
    const CredentialActions actions("localhost", ADConnectionType::LocalMachine);
    actions.rotateCredentialPassword(Username::Unknown, "svc", password());
    EXPECT_TRUE(host::isPassword(u"new secret", hashOfService()));
    EXPECT_FALSE(host::LocalAccounts(".").account("svc")->flags & host::LockedOut);
    EXPECT_TRUE(m_log.contains("Password Rotation svc AdsOpenObject WinNT://localhost/svc,user"));
    EXPECT_FALSE(m_log.contains("new secret"));
}

TEST_F(CredentialActionsTest, leavesNoCopyOfThePassword) {
    const security::Password secret{40};
    {
        security::WipedVector<char16_t> text;
        for (size_t i = 0; i < secret.length; ++i)
            text.push_back(secret[i]);
        CredentialActions("", ADConnectionType::LocalMachine)
            .rotateCredentialPassword(
                Username::Unknown, "svc",
                SecureBuffer::fromBytes(text.data(), text.size() * sizeof(char16_t)));
    }
    EXPECT_FALSE(security::isInMemory(secret));
}

TEST_F(CredentialActionsTest, countsAsDoneWhenOnlyTheLockOutStays) {
    lockOut(m_machine, "other");
    ASSERT_EQ(symlink("other", failuresOf(m_machine, "svc").c_str()),
              0);  // nothing of the system's
    const CredentialActions actions("", ADConnectionType::LocalMachine);
    actions.rotateCredentialPassword(Username::Unknown, "svc", password());
    EXPECT_TRUE(host::isPassword(u"new secret", hashOfService()));
    EXPECT_TRUE(m_log.contains("Error occurred checking/resetting account lock state: 0x8007"));
}

TEST_F(CredentialActionsTest, reachesNoOtherObjectThanTheNamedOne) {
    const CredentialActions actions("localhost", ADConnectionType::LocalMachine);
    for (const char* name : {"x/svc", "svc,group", "nobody"}) {
        try {
            actions.rotateCredentialPassword(Username::Unknown, name, password());
            ADD_FAILURE() << name;
        } catch (const std::system_error& error) {
            EXPECT_EQ(error.code().category(), netscan::netscanCategory()) << name;
        }
    }
    EXPECT_EQ(hashOfService(), "x");
}

TEST_F(CredentialActionsTest, findsDomainAccountsByTheirNames) {
    const json alice = {{"distinguishedName", "CN=Alice,DC=corp"},
                        {"guid", "{0001}"},
                        {"sid", "S-1-5-21-7"},
                        {"account", "CORP\\alice"},
                        {"principal", "alice@corp"},
                        {"service", "HTTP"},
                        {"display", "Alice Ames"},
                        {"canonical", "corp/Users/Alice"},
                        {"locked", true}};
    const std::string path = m_machine.path() + "directory.json";
    const struct {
        ADConnectionType type;
        Username form;
        const char* name;
        const char* log;
    } cases[] = {
        {ADConnectionType::Server, Username::DistinguishedName, "CN=Alice,DC=corp",
         "LDAP://dc1/CN=Alice,DC=corp"},
        {ADConnectionType::Serverless, Username::DistinguishedName, "CN=Alice,DC=corp",
         "LDAP://CN=Alice,DC=corp"},
        {ADConnectionType::Server, Username::Guid, "{0001}", "LDAP://dc1/<GUID=0001>"},
        {ADConnectionType::Server, Username::UserId, "S-1-5-21-7", "LDAP://dc1/<SID=S-1-5-21-7>"},
        {ADConnectionType::Server, Username::Account, "CORP\\alice", "LDAP://dc1/CN=Alice"},
        {ADConnectionType::Server, Username::Principal, "HTTP@corp", "spn: HTTP"},
        {ADConnectionType::Server, Username::Display, "Alice Ames", "LDAP://dc1/CN=Alice"},
        {ADConnectionType::Server, Username::CanonicalExtended, "corp/Users\nAlice",
         "LDAP://dc1/CN=Alice"},
    };
    for (const auto& [type, form, name, line] : cases) {
        host::replaceFile(
            path, json{{"domain", "CORP"}, {"servers", {"dc1"}}, {"objects", {alice}}}.dump());
        CredentialActions("dc1", type).rotateCredentialPassword(form, name, password());
        EXPECT_TRUE(m_log.contains(line)) << line;
        const json object = json::parse(*host::readFile(path))["objects"][0];
        EXPECT_TRUE(host::isPassword(u"new secret", object["password"])) << name;
        EXPECT_EQ(object["locked"], false) << name;
    }
    EXPECT_THROW(CredentialActions("dc1", ADConnectionType::Server)
                     .rotateCredentialPassword(Username(13), "x", password()),
                 std::system_error);
}

TEST_F(CredentialActionsTest, actsAsTheGivenUser) {
    const std::string hash = *host::passwordHash(u"right");
    useAccounts(m_machine, {{"svc", 1001}, {"head", 0, hash}, {"clerk", 1002, hash}});
    host::replaceFile(
        m_machine.path() + "directory.json",
        json{{"domain", "CORP"},
             {"objects",
              {{{"distinguishedName", "svc"}},
               {{"distinguishedName", "CN=Head"}, {"account", "CORP\\head"}, {"password", hash}}}}}
            .dump());
    const struct {
        const char16_t *user, *password;
        bool isAllowed;
    } cases[] = {{u"CORP\\head", u"right", true},
                 {u"CORP\\head", u"wrong", false},
                 {u"clerk", u"right", false}};
    for (const ADConnectionType type :
         {ADConnectionType::LocalMachine, ADConnectionType::Serverless}) {
        for (const auto& [user, secret, isAllowed] : cases) {
            const CredentialActions actions(
                "", type, std::make_shared<WinntCredential>(user, password(secret), u""));
            const std::string failure = host::failureOf([&] {
                actions.rotateCredentialPassword(Username::DistinguishedName, "svc", password());
            });
            EXPECT_EQ(failure.empty(), isAllowed) << failure;
        }
    }
}

}  // namespace
