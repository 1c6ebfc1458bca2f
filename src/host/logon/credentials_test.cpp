#include "host/logon/credentials.h"

#include <gtest/gtest.h>
#include <openssl/sha.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "host/test_certificates.h"

using host::Error;
using host::MarshalledName;

namespace {

TEST(Credentials, marshalledNames) {
    const std::string hash = "\x01\xff" + std::string(18, 'x');
    for (const MarshalledName& name : {MarshalledName{MarshalledName::Certificate, hash},
                                       MarshalledName{MarshalledName::User, "älice"}}) {
        const std::string text = host::marshal(name);
        EXPECT_TRUE(host::isMarshalled(text));
        EXPECT_EQ(*host::unmarshal(text), name);
    }
    EXPECT_EQ(host::marshal({MarshalledName::User, "Al"}), "@@U416c");
    EXPECT_FALSE(host::isMarshalled("alice@@U"));
    for (const char* name : {"alice", "@@U", "@@U4", "@@Uxy", "@@C", "@@C0123"})
        EXPECT_EQ(host::unmarshal(name).code(), Error::BadParameter) << name;
}

TEST(Credentials, certificatesOfTheUser) {
    const host::TestHost machine;
    EXPECT_EQ(host::personalCertificate(std::string(20, 'x')).code(), Error::NotFound);

    const host::TestCertificates certificates(machine);
    const std::string folder =
        machine.path() + "user/" + std::to_string(geteuid()) + "/certificates/";
    std::filesystem::create_directories(folder);
    std::ofstream(folder + "a.pem") << "no certificate";
    const auto added = [&](const std::string& name, const std::string& subject,
                           const std::vector<std::string>& extensions) {
        certificates.make(name, subject, extensions);
        std::filesystem::copy(certificates.pem(name), folder);
        const std::string der = certificates.der(name);
        std::string hash(20, '\0');
        SHA1(reinterpret_cast<const unsigned char*>(der.data()), der.size(),
             reinterpret_cast<unsigned char*>(hash.data()));
        return host::personalCertificate(hash);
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
