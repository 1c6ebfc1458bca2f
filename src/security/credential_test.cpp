#include "security/credential.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <map>
#include <nlohmann/json.hpp>

#include "host/test_certificates.h"
#include "log/testing.h"
#include "security/cloud_secret_credential.h"
#include "security/secure_text.h"
#include "security/winnt_credential.h"
#include "text/hex.h"

using namespace std::string_literals;
using testing::EndsWith;

namespace {

using Scope = SecureBuffer::ClearTextScope;

std::string field(std::string_view text) {
    return std::string{char(text.size()), 0, 0, 0} + std::string(text);
}

SecureBuffer bufferOf(std::string bytes) {
    return SecureBuffer::fromBytes(bytes.data(), bytes.size());
}

std::shared_ptr<ICredential> read(char type, std::string_view fields) {
    return ICredential::Deserialize(bufferOf(std::string{type, 0, 0, 0} + std::string(fields)));
}

SecureBuffer password(std::string text) {
    return secureUtf8ToWide(text.data(), text.size());
}

std::shared_ptr<ICredential> cloudSecret(const std::string& json) {
    return read(11, field("name") + field(json));
}

TEST(Credential, binaryFormsAreReadAndWritten) {
    const std::string user = field("älice") + field("secret\0"s);
    const struct {
        char type;
        std::string fields, printable;
    } cases[] = {
        {1, user, "älice"},
        {2, user + field("CORP"), "CORP\\älice"},
        {3, user + field("CORP"), "CORP\\älice"},
        {4, user + field(""), "älice"},
        {5, user + field(""), "älice"},
        {6, field(""), "****"},
        {7, field("name"), "name"},
        {7, field(""), ""},
        {8, user + field("ö"), "älice"},
        {8, user + field("ö") + field("text"), "älice"},
        {9, field("token"), "****"},
        {10, user + field("") + field("") + field("42"), "älice"},
        {11, user, "älice"},
        {12, user, "älice"},
    };
    for (const auto& [type, fields, printable] : cases) {
        const auto credential = read(type, fields + (type == 8 || type == 10 ? "" : "more"));
        ASSERT_TRUE(credential) << int(type);
        EXPECT_EQ(credential->getType(), type);
        EXPECT_EQ(credential->PrintableName(), printable);
        const SecureBuffer written = ICredential::Serialize(credential);
        EXPECT_EQ(written.protectionLevel(), 1);
        EXPECT_EQ(Scope(written).bytes(), (std::string{type, 0, 0, 0} + fields)) << int(type);
    }
}

TEST(Credential, readingZeroesTheSecretsInTheSource) {
    const SecureBuffer buffer = bufferOf("\1\0\0\0"s + field("alice") + field("secret"));
    ASSERT_TRUE(ICredential::Deserialize(buffer));
    EXPECT_EQ(Scope(buffer).bytes(), "\1\0\0\0"s + field("alice") + field("\0\0\0\0\0\0"s));
}

TEST(Credential, damagedFormsGiveNothing) {
    const std::string whole = field("alice") + field("secret") + field("CORP");
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_FALSE(read(2, whole.substr(0, size))) << size;
    EXPECT_FALSE(read(6, "\xff\xff\xff\xffsecret"));
    EXPECT_FALSE(read(7, "\xff\xff\xff\xffname"));
    EXPECT_FALSE(read(6, field("\xff")));
    EXPECT_TRUE(read(8, field("") + field("") + field("") + field("") + "\2\0\0\0001"s));
    EXPECT_THROW(read(8, field("") + field("") + field("") + field("") + field("abc")),
                 std::invalid_argument);

    const auto unwritable =
        std::make_shared<UsernamePasswordCredential>(u"alice", bufferOf("\0\xd8"s));
    EXPECT_EQ(ICredential::Serialize(unwritable).size(), 0u);
}

TEST(Credential, unknownTypesAreLogged) {
    const tavlo::TestLog log;
    log.configure("[tavlo/a]\noutput=agent.log\ncategory.ALL=INFO\n");
    EXPECT_FALSE(ICredential::Deserialize(bufferOf("\xff\xff\xff\xff")));
    EXPECT_FALSE(ICredential::Deserialize(bufferOf("\xff\xff\xff\xff....")));
    EXPECT_FALSE(ICredential::SecureBufferTo(bufferOf("")));
    EXPECT_FALSE(ICredential::SecureBufferTo(bufferOf("\15\0\0\0"s)));
    EXPECT_FALSE(toWinntCredential(read(6, field(""))));
    EXPECT_THAT(
        log.lines(),
        testing::ElementsAre(testing::_, EndsWith("Unsupported credential type: 4294967295"),
                             EndsWith("ICredential::SecureBufferTo: Converting ICredential in "
                                      "SecureBuffer to WinNTCredentialRef"),
                             EndsWith("Un-excepted credential type: 13"),
                             EndsWith("Cannot convert credential type [6] to a WinntCredential")));
}

TEST(WinntCredential, splitsTheUserName) {
    const struct {
        std::u16string name, domain, user, userDomain;
        std::string printable;
    } cases[] = {
        {u"CORP\\alice", u"X", u"alice", u"CORP", "CORP\\alice"},
        {u"alice", u"X", u"alice", u"X", "X\\alice"},
        {u"alice", u"", u"alice", u"", "alice"},
        {u"\\alice", u"X", u"alice", u"", "alice"},
        {u"a\\b\\c", u"", u"b\\c", u"a", "a\\b\\c"},
        {u"alice@corp", u"X", u"alice@corp", u"X", "X\\alice@corp"},
        {u"CORP\\", u"X", u"", u"CORP", "CORP\\"},
    };
    for (const auto& [name, domain, user, userDomain, printable] : cases) {
        const WinntCredential credential(name, password("secret"), domain);
        EXPECT_EQ(credential.getUsername(), user);
        EXPECT_EQ(credential.getDomain(), userDomain);
        EXPECT_EQ(credential.PrintableName(), printable);
        EXPECT_EQ(credential.isValid(), !user.empty());

        const Scope clear(credential.getPassword());
        const auto identity = credential.getAuthIdentity(clear);
        ASSERT_EQ(identity.has_value(), !user.empty());
        if (identity) {
            EXPECT_EQ(identity->user, user);
            EXPECT_EQ(identity->domain, userDomain);
            EXPECT_EQ(identity->password, u"secret");
        }
    }
}

// Only a NUL at the end isn't part of a password.
TEST(WinntCredential, passwordsKeepTheirLastCharacter) {
    for (const auto& [bytes, expected] : {std::pair("s\0e\0"s, u"se"),
                                          {"s\0\0\0"s, u"s"},
                                          {"\0\0"s, u""},
                                          {"s"s, u""},
                                          {""s, u""}}) {
        const WinntCredential credential(u"alice", bufferOf(bytes), u"");
        const Scope clear(credential.getPassword());
        EXPECT_EQ(credential.getAuthIdentity(clear)->password, expected);
    }
}

TEST(WinntCredential, isMadeFromOthers) {
    const auto user = std::make_shared<UsernamePasswordCredential>(u"CORP\\alice", password("x"));
    const auto logon = toWinntCredential(user);
    ASSERT_TRUE(logon);
    EXPECT_EQ(logon->getDomain(), u"CORP");
    user->getPassword().append("y", 1);
    EXPECT_EQ(logon->getPassword().size(), user->getPassword().size());
    EXPECT_EQ(toWinntCredential(logon), logon);
    EXPECT_EQ(toUsernamePasswordCredential(logon), logon);
    EXPECT_FALSE(toWinntCredential(nullptr));
    EXPECT_FALSE(toUsernamePasswordCredential(read(6, field(""))));

    const auto sent = ICredential::SecureBufferTo(
        bufferOf("\2\0\0\0"s + field("alice") + field("secret") + field("CORP")));
    ASSERT_TRUE(sent);
    EXPECT_EQ(Scope(sent->getPassword()).wideText(), u"secret");
}

// A name can stand for a certificate or for another user.
TEST(WinXPCredential, printsWhatItStandsFor) {
    const host::TestHost machine;
    const host::TestCertificates certificates(machine);
    std::map<std::string, std::string> given;
    const auto certify = [&](const std::string& name, const std::string& subject,
                             const std::vector<std::string>& extensions = {}) {
        certificates.make(name, subject, extensions);
        const std::string marshalled = "@@C" + toHex(certificates.giveToUser(name));
        given[marshalled] = certificates.der(name);
        return marshalled;
    };
    const std::vector<std::string> principal = {"subjectAltName=otherName:msUPN;UTF8:alice@corp"};
    const struct {
        std::string name, printable;
    } cases[] = {
        {"alice", "CORP\\alice"},
        {"@@U416c696365", "Alice"},
        {"@@Uxy", ""},
        {"@@B00", "Unknown/Unsupported credential"},
        {"@@C" + std::string(40, '0'), "Unknown - unable to locate certificate in \"Personal\""},
        {certify("both", "/CN=Alice", principal), "alice@corp (Alice - Alice)"},
        {certify("principal", "/O=Org", principal), "alice@corp"},
        {certify("named", "/CN=Alice"), "Alice - Alice"},
        {certify("neither", "/O=Org"), "Unknown certificate"},
    };
    for (const auto& [name, printable] : cases) {
        const auto credential = std::dynamic_pointer_cast<WinXPCredential>(
            read(3, field(name) + field("") + field("CORP")));
        ASSERT_TRUE(credential);
        EXPECT_EQ(credential->PrintableName(), printable);
        EXPECT_EQ(credential->isValid(), name == "alice");
        EXPECT_EQ(credential->isCertificate(), name.starts_with("@@C"));
        EXPECT_EQ(credential->getCertificate(), given[name]);
    }
}

TEST(CloudSecret, namesAUser) {
    const auto plain =
        toWinntCredential(cloudSecret(R"({"username": "alice", "password": "pä\"ß"})"));
    ASSERT_TRUE(plain);
    EXPECT_EQ(plain->getUsername(), u"alice");
    EXPECT_EQ(Scope(plain->getPassword()).wideText(), u"pä\"ß");

    const auto domain = toUsernamePasswordCredential(cloudSecret(
        R"({"username": "a", "password": "b", "awsSeamlessDomainUsername": "alice",
            "awsSeamlessDomainPassword": "a password longer than a short string"})"));
    ASSERT_TRUE(domain);
    EXPECT_EQ(domain->getUsername(), u"alice");
    EXPECT_EQ(Scope(domain->getPassword()).wideText(), u"a password longer than a short string");
}

std::string errorOf(const std::string& json) {
    return host::failureOf([&] { toWinntCredential(cloudSecret(json)); });
}

TEST(CloudSecret, errorsHoldNothingOfIt) {
    for (const char* json : {"[]", "{}", R"({"username": "a", "awsSeamlessDomainPassword": "b"})"})
        EXPECT_EQ(errorOf(json), "password or username field not present");
    EXPECT_THAT(errorOf(R"({"username": "a", "password": 1234})"),
                EndsWith("type must be string, but is number"));

    for (const char* json : {R"({"username": "a", "password": "secret\q"})",
                             R"({"username": "a", "password": secret})", R"({"password": "secret)",
                             "{\"password\": \"secret\n\"}"}) {
        EXPECT_THROW(toWinntCredential(cloudSecret(json)), nlohmann::json::parse_error);
        EXPECT_THAT(errorOf(json), testing::HasSubstr("parse error"));
        EXPECT_THAT(errorOf(json), testing::Not(testing::HasSubstr("sec")));
    }
}

}  // namespace
