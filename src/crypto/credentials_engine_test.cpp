#include "crypto/credentials_engine.h"

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "host/clock.h"
#include "host/test_certificates.h"
#include "security/winnt_credential.h"

using crypto::CredentialsEngine;
using crypto::SecureBufferEngine;
using crypto::key::KeyPair;
using crypto::key::KeyPairParams;
using host::failureOf;
using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::StartsWith;

namespace {

class CredentialsEngineTest : public testing::Test {
protected:
    ~CredentialsEngineTest() override { EXPECT_EQ(ERR_peek_error(), 0u); }

    std::string write(const std::string& name, std::string_view content) const {
        std::ofstream(m_machine.path() + name) << content;
        return m_machine.path() + name;
    }
    // What the openssl program makes of a certificate as it leaves the agent.
    std::string print(const std::string& pkcs7, std::vector<std::string> what) const {
        const std::string file = write("certificate.p7b", pkcs7);
        const std::string pem = write(
            "certificate.pem", host::TestCertificates::run({"openssl", "pkcs7", "-inform", "DER",
                                                            "-in", file, "-print_certs"}));
        what.insert(what.begin(), {"openssl", "x509", "-noout", "-in", pem});
        return host::TestCertificates::run(what);
    }
    // The appliance's part.
    std::string encrypt(const std::string& pkcs7, const std::string& secret) const {
        print(pkcs7, {});
        return host::TestCertificates::run({"openssl", "cms", "-encrypt", "-binary", "-aes256",
                                            "-outform", "DER", "-in", write("secret", secret),
                                            m_machine.path() + "certificate.pem"});
    }

    host::TestHost m_machine;
    CredentialsEngine m_engine;
};

std::string field(std::string_view text) {
    return std::string{static_cast<char>(text.size()), 0, 0, 0} + std::string(text);
}

TEST_F(CredentialsEngineTest, receivesACredentialOnce) {
    KeyPairParams params;
    params.locality = "Acme, Inc.";
    const std::string certificate = m_engine.createEphemeralCertificate("id", params, false);
    EXPECT_EQ(print(certificate, {"-subject", "-nameopt", "RFC2253"}), "subject=L=Acme\\, Inc.\n");

    const std::string message =
        encrypt(certificate, "\2\0\0\0"s + field("alice") + field("secret\0"s) + field("CORP"));
    const SecureBufferEngine receiver(m_engine);
    const auto credential = ICredential::SecureBufferTo(receiver.decrypt("id", message));
    ASSERT_TRUE(credential);
    EXPECT_EQ(credential->getUsername(), u"alice");
    EXPECT_EQ(credential->getDomain(), u"CORP");
    EXPECT_EQ(SecureBuffer::ClearTextScope(credential->getPassword()).wideText(), u"secret");
    EXPECT_EQ(failureOf([&] { receiver.decrypt("id", message); }), "No key pair found");
}

TEST_F(CredentialsEngineTest, refusesMessagesForOthers) {
    KeyPairParams params;
    const std::string first = m_engine.createEphemeralCertificate("first", params, false);
    params.serial = CGuid::generate();
    m_engine.createEphemeralCertificate("second", params, false);
    const std::string message = encrypt(first, "secret");
    EXPECT_EQ(m_engine.decrypt("first", message).size(), 6u);

    EXPECT_THAT(failureOf([&] { m_engine.decrypt("second", message); }),
                StartsWith("Failed to decrypt message.: "));
    for (const std::string& damaged : {std::string(), "x"s, first, message.substr(0, 300)})
        EXPECT_NE(failureOf([&] { m_engine.decrypt("first", damaged); }), "") << damaged.size();
    EXPECT_NE(failureOf([&] { SecureBufferEngine(m_engine).decrypt("first", "x"); }), "");
    EXPECT_FALSE(m_engine.hasKey("first"));
}

TEST_F(CredentialsEngineTest, keepsAnIdForOneKey) {
    KeyPairParams params;
    params.keyBits = 4096;
    const std::string first = m_engine.createEphemeralCertificate("id", params, false);
    EXPECT_EQ(params.keyBits, 2048);
    EXPECT_EQ(failureOf([&] { m_engine.createEphemeralCertificate("id", params, false); }),
              "Key ID already in use: Duplicate key");
    EXPECT_NE(m_engine.createEphemeralCertificate("id", params, true), first);
    m_engine.deleteKey("other");
    m_engine.deleteKey("id");
    EXPECT_FALSE(m_engine.hasKey("id"));
}

TEST_F(CredentialsEngineTest, deletesKeysWhenTheirTimeIsOver) {
    KeyPairParams brief, long_;
    brief.ttlSeconds = 30;
    m_engine.createEphemeralCertificate("replaced", brief, false);
    m_engine.createEphemeralCertificate("replaced", long_, true);
    m_engine.createEphemeralCertificate("brief", brief, false);
    const auto waitForEndOf = [this](const std::string& id) {
        while (m_engine.hasKey(id))
            std::this_thread::sleep_for(10ms);
    };
    host::shiftClocks(31s, 31s);
    waitForEndOf("brief");
    EXPECT_TRUE(m_engine.hasKey("replaced"));

    m_engine.createEphemeralCertificate("late", long_, false);
    host::shiftClocks(121s, 0s);
    EXPECT_EQ(failureOf([&] { m_engine.decrypt("late", "x"); }), "Key has expired");
    EXPECT_FALSE(m_engine.hasKey("late"));
    host::shiftClocks(0s, 121s);
    waitForEndOf("replaced");
}

TEST_F(CredentialsEngineTest, certificatesDescribeTheEndpoint) {
    KeyPairParams params;
    params.commonName = "id";
    params.locality = "Söhne,O=x";
    params.state = "ST";
    params.organization = std::string(100, 'o');
    params.organizationalUnit = "PC7";
    params.country = "DE";
    params.street = "Street";
    params.serial = CGuid::fromString("f0010203-0405-0607-0809-0a0b0c0d0e0f");
    const auto noon = std::chrono::sys_days(std::chrono::year(2031) / 2 / 28) + 12h;
    const auto shift = noon.time_since_epoch() - host::wallTime();
    host::shiftClocks(shift, 0s);
    const KeyPair key(params);
    EXPECT_EQ(key.serialNumber().front(), 0x0F);
    EXPECT_EQ(key.serialNumber().back(), 0xF0);
    EXPECT_EQ(key.subject(),
              "CN=id, L=Söhne,O=x,ST=ST,O=" + params.organization + ",OU=PC7,C=DE,STREET=Street");

    const std::string names =
        "CN=id,L=Söhne,O=x,ST=ST,O=" + params.organization + ",OU=PC7,C=DE,street=Street\n";
    EXPECT_EQ(print(key.exportCertificate(1), {"-subject", "-issuer", "-nameopt",
                                               "utf8,sname,sep_comma_plus", "-serial", "-dates"}),
              "subject=" + names + "issuer=" + names +
                  "serial=F00102030405060708090A0B0C0D0E0F\n"
                  "notBefore=Feb 28 00:00:00 2031 GMT\nnotAfter=Mar  1 23:59:00 2031 GMT\n");
    EXPECT_EQ(key.exportCertificate(0),
              host::TestCertificates::run({"openssl", "x509", "-outform", "DER", "-in",
                                           m_machine.path() + "certificate.pem"}));
    EXPECT_EQ(failureOf([&] { key.exportCertificate(2); }),
              "Unsupported certificate export format");
    host::shiftClocks(-shift, 0s);

    params = {};
    params.commonName = "id";
    EXPECT_EQ(KeyPair(params).subject(), "CN=id,");
}

TEST_F(CredentialsEngineTest, encryptsForOthers) {
    KeyPairParams params;
    const KeyPair sender(params), receiver(params);
    const std::string message = sender.encrypt(receiver.exportCertificate(1), "a\nb", 3);
    EXPECT_EQ(SecureBuffer::ClearTextScope(receiver.decrypt(message)).bytes(), "a\nb");

    params.keyBits = 4096;
    EXPECT_THAT(failureOf([&] { sender.encrypt(KeyPair(params).exportCertificate(1), "a", 1); }),
                StartsWith("Recipient certificate does not have the correct key length: "));
    EXPECT_NE(failureOf([&] { sender.encrypt("x", "a", 1); }), "");
    EXPECT_NE(failureOf([&] { sender.encrypt(message, "a", 1); }), "");
}

TEST(KeyPair, livesTwoMinutesAtMost) {
    KeyPairParams params;
    for (const auto& [asked, given] : {std::pair{300, 120}, {120, 120}, {7, 7}, {-5, 0}}) {
        params.ttlSeconds = asked;
        const KeyPair key(params);
        EXPECT_THAT(key.secondsRemaining(),
                    testing::AllOf(testing::Le(given), testing::Ge(given - 5)))
            << asked;
        EXPECT_FALSE(key.isExpired() && given > 0);
    }
}

}  // namespace
