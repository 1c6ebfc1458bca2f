#include "host/logon/credentials.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "host/root.h"
#include "host/test_certificates.h"

using host::Error;
using host::MarshalledName;

namespace {

TEST(Credentials, marshalledNames) {
    const std::string hash(20, '\xFF'), text = "@@C" + std::string(40, 'f');
    EXPECT_TRUE(host::isMarshalled(text));
    EXPECT_EQ(*host::unmarshal(text), (MarshalledName{MarshalledName::Certificate, hash}));
    EXPECT_EQ(*host::unmarshal("@@U416c"), (MarshalledName{MarshalledName::User, "Al"}));
    EXPECT_EQ(host::unmarshal("@@B00")->kind, MarshalledName::Other);
    EXPECT_FALSE(host::isMarshalled("alice@@U"));
    for (const char* name : {"alice", "@@U", "@@U4", "@@Uxy", "@@C", "@@C0123"})
        EXPECT_EQ(host::unmarshal(name).code(), Error::BadParameter) << name;
}

TEST(Credentials, certificatesOfTheUser) {
    const host::TestHost machine;
    EXPECT_EQ(host::personalCertificate(std::string(20, 'x')).code(), Error::NotFound);

    const host::TestCertificates certificates(machine);
    certificates.make("a", "/O=Org");
    certificates.giveToUser("a");
    std::ofstream(host::userRoot(geteuid()) + "certificates/a.pem") << "damaged";
    const auto added = [&](const std::string& name, const std::string& subject,
                           const std::vector<std::string>& extensions) {
        certificates.make(name, subject, extensions);
        return host::personalCertificate(certificates.giveToUser(name));
    };

    const auto alice = added("alice", "/O=Org/CN=Alice Ä",
                             {"subjectAltName=email:a@b,otherName:msUPN;UTF8:alice@corp"});
    ASSERT_TRUE(alice) << alice.code();
    EXPECT_EQ(alice->name, "Alice Ä");
    EXPECT_EQ(alice->issuer, "Alice Ä");
    EXPECT_EQ(alice->principalName, "alice@corp");
    const auto nameless = added("nameless", "/O=Org", {});
    ASSERT_TRUE(nameless);
    EXPECT_EQ(nameless->name + nameless->issuer + nameless->principalName, "");
}

}  // namespace
