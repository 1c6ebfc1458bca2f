#include "peers/appliance.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "crypto/credentials_engine.h"
#include "laspio/connection.h"
#include "laspio/socket_event_loop.h"
#include "peers/server.h"
#include "platform/base64.h"
#include "security/credential.h"
#include "security/secure_text.h"
#include "security/winnt_credential.h"
#include "socket/tls_socket.h"
#include "text/utf.h"
#include "thin/account_client.h"
#include "thin/ephemeral_certificate_client.h"
#include "thin/harlen_client.h"
#include "thin/testing.h"

namespace {

class Appliance : public testing::Test {
protected:
    ~Appliance() override {
        m_loop.stop();
        if (m_thread.joinable())
            m_thread.join();
    }

    // Sends a login, too. Slots are connected before.
    void connect(const std::string& computer = "pc") {
        auto socket = std::make_unique<CTCPSSLClientSocket>();
        ASSERT_TRUE(socket->connect("localhost", m_appliance.port()));
        EXPECT_TRUE(socket->isVerified());
        peers::send(*socket,
                    "GET /ns HTTP/1.1\r\nConnection: upgrade\r\nhost: localhost\r\n"
                    "Upgrade: tolvane support desk harlen client full thin\r\n\r\n");
        EXPECT_THAT(peers::readHead(*socket), testing::StartsWith("HTTP/1.1 101 "));

        auto connection = std::make_unique<laspio::Connection>(
            std::make_unique<laspio::TCPStream>(std::move(socket)));
        connection->addProtocolHandler(std::make_unique<TestHandler>(m_session));
        m_session.setCompressionEnabled(true);
        m_session.start();
        logIn(computer);
        m_loop.addConnection(std::move(connection));
        m_thread = std::thread([this] { m_loop.run(); });
    }
    void logIn(const std::string& computer) {
        m_harlen.sendAuthenticate("KEY", computer, "10.0.0.1", "1;2;3;", "TOKEN", "", "winNT-64",
                                  {{"id", 7}});
    }

    const host::TestHost m_machine;
    TestSite m_site;
    peers::Appliance m_appliance{m_machine, m_site};
    ThinProtocolClient m_session;
    ThinHarlenClient m_harlen{m_session};
    ThinAccountClient m_accounts{m_session};
    ThinEphemeralCertificateClient m_certificates{m_session};
    laspio::SocketEventLoop m_loop;
    std::thread m_thread;
    signals::has_slots m_slots;
};

// Each login refers to what the one before it has said. The appliance asks for the next by a text
// for which it packs its own messages, too.
TEST_F(Appliance, understandsPackedMessages) {
    m_harlen.eventUnharl.connect(&m_slots,
                                 [this](const std::string& computer) { logIn(computer); });
    connect(std::string(150, 'x'));
    EXPECT_EQ(m_appliance.wait("thinControlSetEnvironment")["compressed"], false);
    for (const char letter : {'x', 'y', 'z'}) {
        const std::string computer(150, letter);
        if (letter != 'x')
            m_appliance.tell({"send thinHarlenUnharl reason=" + computer});
        const auto login = m_appliance.wait("thinHarlenAuthenticate");
        EXPECT_EQ(login["compressed"], true);
        EXPECT_EQ(login["computerName"], computer);
        EXPECT_EQ(login["version"], "1;2;3;");
        EXPECT_EQ(login["systemId"], nlohmann::json({{"id", 7}}));
    }
}

TEST_F(Appliance, handsOutPasswordsThatOnlyTheAgentCanRead) {
    crypto::CredentialsEngine engine;
    m_certificates.eventGet.connect(&m_slots, [&](const std::string& request) {
        crypto::key::KeyPairParams params;
        params.commonName = request;
        m_certificates.sendGot(request, engine.createEphemeralCertificate(request, params, false),
                               "");
    });
    m_accounts.eventRotate.connect(&m_slots, [&](const std::string& request,
                                                 const std::string& credentials) {
        std::string accounts;
        for (const auto& [id, credential] : escapedSecureBufferToIdMap(
                 crypto::SecureBufferEngine(engine).decrypt(request, base64Decode(credentials)))) {
            const auto user = ICredential::SecureBufferTo(credential);
            const SecureBuffer::ClearTextScope password(user->getPassword());
            accounts += std::to_string(id) + "=" + toUtf8(user->getUsername()) + "," +
                        toUtf8(password.wideText()) + ";";
        }
        m_accounts.sendRotateResult(request, accounts, "");
    });
    m_appliance.once("thinEphemeralCertificateGot",
                     {R"(rotate '{"3": {"username": "bob", "password": "a=b;"},
                                  "7": {"username": "alice", "password": "geheim ß"}}' requestId=r)"});
    m_appliance.on("thinHarlenAuthenticate", {"send thinEphemeralCertificateGet requestId=r"});
    connect();
    EXPECT_EQ(m_appliance.wait("thinAccountRotateResult")["error"], "3=bob,a=b;;7=alice,geheim ß;");
}

}  // namespace
