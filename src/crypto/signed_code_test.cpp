/*
 * Tests publisher matching on real signatures. The fixture sets up a test host, puts its own root
 * certificate among the host's publishers and signs a small installer with a certificate issued by
 * that root. The tests then ask for publishers by subject and by key hash.
 */
#include "crypto/signed_code.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "host/test_certificates.h"

namespace {

class SignedCodeTest : public testing::Test {
protected:
    SignedCodeTest() {
        m_certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
        std::filesystem::create_directories(m_machine.path() + "trust/publishers");
        std::filesystem::copy(m_certificates.pem("root"), m_machine.path() + "trust/publishers");
    }

    bool isFrom(const std::string& publisher) const {
        return SignedCode(m_installer).HasSignatureFromPublisher(SignedCodePublisher(publisher));
    }
    // Each call makes the publisher's certificate anew and rewrites the installer, which undoes
    // earlier changes to its content.
    void sign(const std::string& subject, const std::string& issuer = "root") const {
        m_certificates.make("publisher", subject, {"extendedKeyUsage=codeSigning"}, issuer);
        std::ofstream(m_installer) << "installer";
        m_certificates.signInstaller(m_installer, "publisher");
    }

    // Declared first, because the certificates and the installer's path are initialized from it.
    host::TestHost m_machine;
    host::TestCertificates m_certificates{m_machine};
    const std::string m_installer = m_machine.path() + "installer";
};

TEST_F(SignedCodeTest, isAcceptedFromExpectedPublishers) {
    // At first the file doesn't exist, then it exists without a signature; neither counts as
    // signed.
    EXPECT_FALSE(SignedCode(m_installer).isSigned());
    std::ofstream(m_installer) << "installer";
    EXPECT_FALSE(SignedCode(m_installer).isSigned());

    sign("/C=US/ST=State/L=City/O=Org/CN=Name");
    for (const char* publisher : {"/C=US/ST=State/O=Org", "/O=Org", "/CN=Name/L=City"})
        EXPECT_TRUE(isFrom(publisher)) << publisher;
    // In turn: different case, an attribute that the certificate lacks, a value under the wrong
    // name, an empty text and a stray slash at the end.
    for (const char* publisher : {"/O=org", "/O=Org/OU=Unit", "/CN=Org", "", "/O=Org/"})
        EXPECT_FALSE(isFrom(publisher)) << publisher;

    // Opening for both reading and writing keeps the content, so just the first byte changes. The
    // signature is still found but no longer fits.
    std::fstream(m_installer, std::ios::in | std::ios::out) << "I";
    EXPECT_TRUE(SignedCode(m_installer).isSigned());
    EXPECT_FALSE(SignedCode(m_installer).isTrusted());
    EXPECT_FALSE(isFrom("/O=Org"));

    // Without the root as issuer the right subject isn't enough.
    sign("/O=Org", "");
    EXPECT_TRUE(SignedCode(m_installer).isSigned());
    EXPECT_FALSE(isFrom("/O=Org"));
}

TEST_F(SignedCodeTest, isAcceptedFromTheOwnerOfAKey) {
    sign("/O=Org");
    // The openssl tool computes the expected hash independently of the tested code. The
    // certificate's path arrives as $0, and -binary yields the 20 raw bytes that withKey takes.
    const std::string key = m_certificates.run({"sh", "-c",
                                                "openssl x509 -noout -pubkey -in $0 | openssl pkey "
                                                "-pubin -outform DER | openssl sha1 -binary",
                                                m_certificates.pem("publisher")});
    const auto isFromOwner = [&](const std::string& sha1) {
        return SignedCode(m_installer)
            .HasSignatureFromPublisher(SignedCodePublisher::withKey(sha1));
    };
    EXPECT_TRUE(isFromOwner(key));
    // The right length with wrong bytes, then 19 bytes, which fail on their length.
    EXPECT_FALSE(isFromOwner(std::string(20, 'x')));
    EXPECT_FALSE(isFromOwner(key.substr(1)));
}

TEST_F(SignedCodeTest, isRefusedWhenItsSubjectCanBeReadInTwoWays) {
    for (const char* subject : {"/CN=x, O=Org", "/O=Org/CN=a=b", "/O=Org/CN=a,b", "/O=Org+CN=x"}) {
        // No signed installer comes out of this, so the certificate goes straight to IsThisSigner.
        EXPECT_THROW(sign(subject), std::runtime_error) << "the tool has to say so";
        const std::string signer = m_certificates.der("publisher");
        EXPECT_FALSE(SignedCodePublisher("/O=Org").IsThisSigner(signer)) << subject;
    }
}

}  // namespace
