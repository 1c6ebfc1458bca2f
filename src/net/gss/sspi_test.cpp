/*
 * Tests the GSS classes in two ways. SSPIContexts runs whole logons between a client and a server
 * context in this process, on a test machine with NTLM. The other tests of credentials and
 * contexts fill a function table with lambdas, so that they choose each status themselves.
 * Failures are mostly compared as text that failureOf makes, with the number of the major code in
 * front.
 */
#include <gmock/gmock.h>

#include <functional>
#include <future>

#include "host/logon/test_ntlm.h"
#include "net/gss/sspi_exception.h"
#include "net/gss/sspi_manager.h"
#include "security/cloud_secret_credential.h"

namespace GSS {
namespace {

using namespace host::sspi;
using testing::HasSubstr;
using testing::StartsWith;

// The password is stored with its closing zero: "secret" takes 7 characters of 2 bytes, 14 in all.
std::shared_ptr<WinntCredential> user(std::u16string name, std::u16string password) {
    return std::make_shared<WinntCredential>(
        std::move(name),
        SecureBuffer::fromBytes(password.data(), (password.size() + 1) * sizeof(char16_t)), u"");
}

// What an exception says; nothing without one.
template <class Function>
std::string failureOf(Function call) {
    try {
        call();
    } catch (const SSPIException& error) {
        // The space after the number matters to the tests: "12 " doesn't match a code of 120.
        return std::to_string(error.major()) + ' ' + error.what();
    }
    return {};
}

TEST(OID, convertsBetweenTextAndDer) {
    // The string_views end at the first zero byte, so no DER with one could stand here. In
    // 1.2.268435455 the first two numbers make 1 * 40 + 2 = 0x2A, and the last is 28 one bits:
    // four groups of seven, each but the last with its high bit set, FF FF FF 7F.
    const std::pair<OID, std::string_view> cases[] = {
        {mechSPNEGO(), "\x2B\x06\x01\x05\x05\x02"},
        {mechNTLM(), "\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A"},
        {mechKerberos(), "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02"},
        {OID("1.2.268435455"), "\x2A\xFF\xFF\xFF\x7F"},
        {OID(), ""},
    };
    for (const auto& [id, der] : cases) {
        EXPECT_EQ(id.der(), der) << id.text();
        EXPECT_EQ(OID::fromDer(der), id) << id.text();
        EXPECT_EQ(OID(id.text()), id) << id.text();
    }
    // The high bit of 0x86 promises another byte, and none follows.
    EXPECT_THROW(OID::fromDer("\x2B\x86"), std::runtime_error);
}

TEST(SSPIName, isThatOfAService) {
    EXPECT_EQ(SSPIName("ldap", "corp", "dc1.corp", 3268).getText(), "ldap/dc1.corp:3268/corp");
    EXPECT_EQ(SSPIName("HTTP", "proxy", "", 0).getText(), "HTTP/proxy");
    // The text is fine, but mechNTLM() is the OID of a mechanism and not of a kind of name.
    EXPECT_THAT(failureOf([] { SSPIName("HTTP/proxy", mechNTLM()); }), StartsWith("4 "));
}

// A logon between two contexts of this process.
class SSPIContexts : public testing::Test {
protected:
    // Leaves both contexts established for the tests. The client begins with an empty token, and
    // from then on the output of each side is the input of the other.
    void logOn(const OID& mechanism) {
        const SSPIManager manager;
        m_client = std::make_unique<SSPIContext>(
            manager.createCredential(InitiateOnly, user(u"corp\\alice", u"secret"), mechanism),
            SSPIName("HTTP/proxy", nameTypeHostBasedService()), mechanism);
        m_server =
            std::make_unique<SSPIContext>(manager.createCredential(AcceptOnly, nullptr, mechanism));
        std::string token = m_client->initSecContext({});
        // There is no lifetime before the logon is complete.
        EXPECT_EQ(m_client->getLifetime(), 0u);
        while (!m_server->isEstablished()) {
            token = m_server->acceptSecContext(token);
            // The client may be through before the server has taken its last token, and mustn't be
            // called again then.
            if (!m_client->isEstablished())
                token = m_client->initSecContext(token);
        }
    }

    // The order of these members counts: m_ntlm is built on m_machine, and the contexts, declared
    // last, go first.
    const host::TestHost m_machine;
    const host::TestNtlm m_ntlm{m_machine};
    std::unique_ptr<SSPIContext> m_client, m_server;
};

TEST_F(SSPIContexts, logOnAndProtectMessages) {
    // NTLM has to come last, since the messages below are protected by the contexts that the last
    // round leaves.
    for (const OID& mechanism : {mechSPNEGO(), mechNTLM()}) {
        logOn(mechanism);
        ASSERT_TRUE(m_client->isEstablished());
        EXPECT_GT(m_client->getLifetime(), 0u);
        EXPECT_FALSE(m_client->hasService(Delegation));
        EXPECT_TRUE(m_client->hasService(Confidentiality));
        // Even after SPNEGO the server names the mechanism that was agreed on.
        EXPECT_EQ(m_server->getMechanism(), mechNTLM());
        EXPECT_EQ(m_server->getSourceName().getText(), "CORP\\alice");
    }

    // Newer Kerberos libraries protect none once SPNEGO has chosen NTLM.
    const std::string longest(m_client->getWrapSizeLimit(1000), 'x');
    // The longest message is the one whose wrapped form may just fill the 1000 bytes.
    for (const std::string& message : {longest, std::string("hello")}) {
        std::string wrapped = m_client->wrap(message, true);
        EXPECT_LE(wrapped.size(), 1000u);
        EXPECT_EQ(m_server->unwrap(wrapped).text, message);
    }
    std::string wrapped = m_client->wrap("hello", true);
    // One changed bit must be enough for unwrap to refuse the message.
    wrapped.back() ^= 1;
    EXPECT_NE(failureOf([&] { m_server->unwrap(wrapped); }), "");
}

TEST_F(SSPIContexts, needALogonFirst) {
    // This context never gets a token, so it doesn't know a peer or have a key.
    SSPIContext context(SSPIManager().createCredential(AcceptOnly, nullptr, mechNTLM()));
    EXPECT_THAT(failureOf([&] { context.getSourceName(); }), StartsWith("12 "));
    EXPECT_THAT(failureOf([&] { context.wrap("hello", true); }), StartsWith("12 "));
}

TEST_F(SSPIContexts, refuseWhatNoPackageOffers) {
    logOn(mechNTLM());
    // Both sides fail to give a delegated credential, but differently: the initiator can't have
    // one at all, while the acceptor could and was lent none.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { m_client->requestAnonymity(true); }, "UNAVAILABLE requestAnonymity"},
        {[&] { m_client->requestLifetime(60); }, "UNAVAILABLE requestLifetime"},
        {[&] { m_client->exportContext(); }, "UNAVAILABLE exportContext"},
        {[&] { m_client->getWrapSizeLimit(1000, 1); }, "BAD_QOP getWrapSizeLimit invalid QOP"},
        {[&] { m_client->getWrapSizeLimit(1); }, "UNAVAILABLE getWrapSizeLimit token too small"},
        {[&] { m_client->getDelegatedCredential(); }, "UNAVAILABLE getDelegatedCredential"},
        {[&] { m_server->getDelegatedCredential(); },
         "DEFECTIVE_CREDENTIAL getDelegatedCredential"},
    };
    for (const auto& [call, failure] : cases) {
        try {
            call();
            // Reached only when the call hasn't thrown.
            ADD_FAILURE() << failure;
        } catch (const SSPIException& error) {
            EXPECT_THAT(nameOf(error.major()) + ' ' + error.message(), StartsWith(failure));
            EXPECT_EQ(error.statusText() + '\n' + error.message(), error.what());
        }
    }
}

TEST(SSPIContext, hasWhatTheInitiatorLends) {
    // The manager only refers to this table, so it has to live as long as the objects made from
    // it. Functions that the test doesn't set stay empty.
    Functions functions;  // packages that answer as the test wants
    functions.addOwnCredential = [](auto&&, auto&&, Use, std::unique_ptr<Credential>& credential) {
        credential = std::make_unique<Credential>();
        return SEC_E_OK;
    };
    functions.acceptContext = [](auto&&, std::unique_ptr<Context>& context, auto&&, Step& step) {
        context = std::make_unique<Context>();
        step.delegated = std::make_unique<Credential>();
        return SEC_E_OK;
    };
    SSPIContext server(SSPIManager(functions).createCredential(AcceptOnly, nullptr, mechSPNEGO()));
    server.acceptSecContext("token");
    const auto lent = server.getDelegatedCredential();
    // The second call must give the same object, so the first can't have moved it away for good.
    EXPECT_EQ(server.getDelegatedCredential(), lent);
    EXPECT_THAT(failureOf([&] { lent->add({}, mechNTLM(), InitiateOnly); }), StartsWith("16 "));
}

TEST(SSPIManager, tellsWhyThereIsNoCredential) {
    // An empty table is a machine without packages: nothing is available, and creating a
    // credential fails instead of calling an empty function.
    Functions functions;
    const SSPIManager manager(functions);
    EXPECT_FALSE(manager.isAvailable());
    EXPECT_TRUE(manager.getMechs().empty());
    const auto alice = user(u"alice", u"secret");
    const auto create = [&](std::shared_ptr<ICredential> credential, const OID& mechanism) {
        return failureOf([&] { manager.createCredential(InitiateOnly, credential, mechanism); });
    };
    EXPECT_THAT(create(alice, mechNTLM()), StartsWith("11 "));

    // The manager made above sees this, as it holds a reference to the table.
    functions.acquireCredential = [](auto&&...) { return SEC_E_NO_AUTHENTICATING_AUTHORITY; };
    EXPECT_THAT(create(alice, mechNTLM()),
                StartsWith("15 SEC_E_NO_AUTHENTICATING_AUTHORITY: No authority"));
    // The status is also left with the user's credential, beside being thrown.
    EXPECT_EQ(uint32_t(alice->getLastStatus()), SEC_E_NO_AUTHENTICATING_AUTHORITY);
    EXPECT_THAT(create(alice, OID("1.2.3")), HasSubstr("\nUnknown mechanism 1.2.3"));
    // 2148074253 is 0x8009030D, SEC_E_UNKNOWN_CREDENTIALS. createCredential throws it before
    // acquireCredential is reached.
    EXPECT_THAT(create(std::make_shared<AWSBinarySecretCredential>(), mechNTLM()),
                StartsWith("9 2148074253: "));
}

TEST(SSPICredential, keepsNobodyFromThePasswordWhileAServerIsAsked) {
    const auto alice = user(u"alice@corp.example", u"secret");
    Functions functions;
    functions.acquireCredential = [&](auto&&, Use, const Identity& identity, auto&&) {
        // Another thread reads the password while the package is still busy. If the credential
        // were locked during the call, the wait would run out after ten seconds.
        auto other = std::async(std::launch::async, [&] {
            return std::u16string(SecureBuffer::ClearTextScope(alice->getPassword()).wideText());
        });
        EXPECT_EQ(other.wait_for(std::chrono::seconds(10)), std::future_status::ready);
        EXPECT_EQ(identity.user, u"alice");
        EXPECT_EQ(identity.domain, u"corp.example");
        EXPECT_EQ(identity.password, u"secret");
        return SEC_E_LOGON_DENIED;
    };
    EXPECT_NE(failureOf([&] {
                  SSPIManager(functions).createCredential(InitiateOnly, alice, mechSPNEGO());
              }),
              "");
}

}  // namespace
}  // namespace GSS
