/*
 * Tests the check of publisher signatures on real files, with certificates made for the purpose.
 * The fixture lets a test machine trust one root, which issues the certificate "publisher". The
 * tests sign an installer with this or other certificates, change the file, the trusted
 * certificates or the clock, and compare the resulting code and signers. Where signAnyhow() is
 * used, it builds the end of the file by hand instead of calling signInstaller().
 */
#include "host/trust/publisher_signature.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <map>

#include "host/clock.h"
#include "host/openssl.h"
#include "host/test_certificates.h"

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using host::Error;

namespace {

class PublisherSignature : public testing::Test {
protected:
    PublisherSignature() {
        fs::create_directories(m_machine.path() + "trust/publishers");
        m_certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
        m_certificates.make("publisher", "/O=Org", {"extendedKeyUsage=codeSigning"}, "root");
        fs::copy(m_certificates.pem("root"), m_machine.path() + "trust/publishers");
    }
    // The checks mustn't leave errors in OpenSSL's queue, where a later call could take them for
    // its own.
    ~PublisherSignature() override { EXPECT_EQ(ERR_peek_error(), 0u); }

    void sign(const std::string& content, const std::string& publisher) const {
        std::ofstream(m_installer) << content;
        m_certificates.signInstaller(m_installer, publisher);
    }
    // Also with a certificate that the tool refuses.
    void signAnyhow(const std::string& publisher) const {
        std::ofstream(m_installer) << "x";
        const std::string message = m_certificates.run(
            {"openssl", "cms", "-sign", "-binary", "-outform", "DER", "-in", m_installer, "-signer",
             m_certificates.pem(publisher), "-inkey", m_certificates.key(publisher)});
        // The length has eight bytes, of which the last two suffice for a message below 64 KiB:
        // 1,500 is 0x05DC and gives 0x05 and 0xDC.
        std::ofstream(m_installer, std::ios::app)
            << message << std::string(6, '\0') << char(message.size() >> 8) << char(message.size())
            << "HARLSIG1";
    }
    host::ErrorCode trustOfInstaller() const { return host::checkPublisher(m_installer).trust; }

    // Must stay first: members are initialised in the order of their declaration, and the two
    // below use it.
    host::TestHost m_machine;
    host::TestCertificates m_certificates{m_machine};
    const std::string m_installer = m_machine.path() + "installer";
};

TEST_F(PublisherSignature, isThatOfTheSigningTool) {
    // The shell stops at "exit" and so doesn't run into the signature behind it. The "\r\n" would
    // break the signature if line ends were converted on one side only.
    const std::string script = "#!/bin/sh\n# \r\necho \"installed\"\nexit\n";
    std::ofstream(m_installer) << script;
    fs::permissions(m_installer, fs::perms::owner_all);
    EXPECT_EQ(trustOfInstaller(), Error::NotSigned);

    m_certificates.make("other", "/O=Other");
    sign(script, "other");
    EXPECT_EQ(trustOfInstaller(), Error::RootUntrusted);
    sign(script, "publisher");
    const auto signature = host::checkPublisher(m_installer);
    EXPECT_EQ(signature.trust, 0u);
    EXPECT_EQ(signature.signers, std::vector{m_certificates.der("publisher")});
    EXPECT_EQ(host::run({m_installer})->text, "installed\n");

    // Validity is judged by the clock at the time of the check, so a file signed in time doesn't
    // stay trusted.
    host::shiftClocks(31 * 24h, 0s);
    EXPECT_EQ(trustOfInstaller(), Error::Expired);
    host::shiftClocks(-31 * 24h, 0s);
}

// For as long as some agents know only his old certificate.
TEST_F(PublisherSignature, canHaveTheNextCertificateOfThePublisherToo) {
    m_certificates.make("middle", "/CN=Middle", {"basicConstraints=critical,CA:TRUE"}, "root");
    m_certificates.make("next", "/O=Org", {"extendedKeyUsage=codeSigning"}, "middle");
    m_certificates.make("other", "/O=Other");
    // The machine knows only the root, so the certificate in between has to come with the
    // signature for the chain to be complete.
    std::ofstream(m_certificates.pem("next"), std::ios::app)
        << host::contentOf(m_certificates.pem("middle"));

    // A stranger signs first, and the signature added after his still counts.
    sign("x", "other");
    m_certificates.signInstaller(m_installer, "next");
    const auto signature = host::checkPublisher(m_installer);
    EXPECT_EQ(signature.trust, 0u);
    EXPECT_EQ(signature.signers, std::vector{m_certificates.der("next")});
    m_certificates.signInstaller(m_installer, "publisher");
    EXPECT_EQ(host::checkPublisher(m_installer).signers.size(), 2u);
    EXPECT_THROW(m_certificates.signInstaller(m_installer, "next"), std::runtime_error);

    host::shiftClocks(31 * 24h, 0s);
    EXPECT_EQ(trustOfInstaller(), Error::Expired);  // though the other signer is unknown
    host::shiftClocks(-31 * 24h, 0s);
    // Opened for reading too, since opening for writing alone would empty the file. This way only
    // the first byte changes, which breaks all three signatures.
    std::fstream(m_installer, std::ios::in | std::ios::out) << "y";
    EXPECT_EQ(trustOfInstaller(), Error::ContentChanged);
}

// When one buys them, certificates come with those of their authorities. A machine knows one.
TEST_F(PublisherSignature, needsOneOfItsCertificatesToBeKnown) {
    std::map<std::string, std::string> known = {
        {"root", host::contentOf(m_certificates.pem("root"))}};
    const auto issue = [&](const std::string& name, const std::string& issuer,
                           const std::vector<std::string>& extensions) {
        m_certificates.make(name, "/O=Org", extensions, issuer);
        // Taken before the issuer's is appended, so that the map holds single certificates and the
        // machine can be given exactly one.
        known[name] = host::contentOf(m_certificates.pem(name));
        std::ofstream(m_certificates.pem(name), std::ios::app)
            << host::contentOf(m_certificates.pem(issuer));
    };
    issue("middle", "root",
          {"basicConstraints=critical,CA:TRUE,pathlen:0", "keyUsage=critical,keyCertSign",
           "extendedKeyUsage=codeSigning"});
    // "forged" is issued with the key of a certificate that isn't an authority, so it must fail
    // even where that certificate itself is known.
    for (const auto& [name, issuer] :
         {std::pair("bought", "middle"), {"neighbour", "middle"}, {"forged", "bought"}}) {
        issue(name, issuer,
              {"basicConstraints=CA:FALSE", "keyUsage=critical,digitalSignature",
               "extendedKeyUsage=codeSigning"});
        sign("x", name);
        fs::rename(m_installer, m_installer + name);
    }

    for (const auto& [name, isForNeighbours] :
         {std::pair("root", true), {"middle", true}, {"bought", false}}) {
        // Replaces the fixture's root, so that one certificate is trusted at a time. With just
        // "bought" known, nothing vouches for its neighbour.
        std::ofstream(m_machine.path() + "trust/publishers/root.pem") << known[name];
        EXPECT_EQ(host::checkPublisher(m_installer + "bought").trust, 0u) << name;
        EXPECT_EQ(host::checkPublisher(m_installer + "neighbour").trust == 0, isForNeighbours)
            << name;
        EXPECT_NE(host::checkPublisher(m_installer + "forged").trust, 0u) << name;
    }
}

TEST_F(PublisherSignature, breaksWithEveryChange) {
    sign(std::string(10'000, 'x'), "publisher");
    const auto size = static_cast<std::streamoff>(fs::file_size(m_installer));
    // Counted from the end, the mark takes 8 bytes and the length the 8 before, so size - 16 is
    // the length's first byte and size - 9 its last. A length of 0 gives an empty message, which
    // can't be decoded.
    const struct {
        const char* name;
        std::streamoff from;
        std::string bytes;
        host::ErrorCode expected;
    } cases[] = {
        {"first byte", 0, "y", Error::ContentChanged},
        {"last byte", 9'999, "y", Error::ContentChanged},
        {"start of the message", 10'000, "y", Error::ContentChanged},
        {"end of the message", size - 17, "\xff\xff", Error::ContentChanged},
        {"length", size - 9, "\1", Error::ContentChanged},
        {"huge length", size - 16, std::string(8, '\xff'), Error::ContentChanged},
        {"no length", size - 16, std::string(8, '\0'), Error::ContentChanged},
        {"mark", size - 1, "2", Error::NotSigned},
    };
    for (const auto& [name, from, bytes, expected] : cases) {
        const std::string changed = m_installer + ".changed";
        fs::copy_file(m_installer, changed, fs::copy_options::overwrite_existing);
        std::fstream file(changed, std::ios::in | std::ios::out);
        file.seekp(from) << bytes;
        file.close();
        EXPECT_EQ(host::checkPublisher(changed).trust, expected) << name;
    }
    // One byte less than the length and the mark take together.
    fs::resize_file(m_installer, 15);
    EXPECT_EQ(trustOfInstaller(), Error::NotSigned);
}

TEST_F(PublisherSignature, needsACertificateForPrograms) {
    m_certificates.make("server", "/O=Org", {"extendedKeyUsage=serverAuth"}, "root");
    m_certificates.make("cipher", "/O=Org", {"keyUsage=keyAgreement"}, "root");
    m_certificates.make("general", "/O=Org", {}, "root");
    // "server" has extended uses without code signing, "cipher" has key uses without digital
    // signatures, and "general" names neither, which allows both.
    for (const auto& [name, expected] : std::map<std::string, host::ErrorCode>{
             {"server", Error::UseMismatch}, {"cipher", Error::UseMismatch}, {"general", 0}}) {
        signAnyhow(name);
        EXPECT_EQ(trustOfInstaller(), expected) << name;
    }
}

TEST_F(PublisherSignature, needsAFileThatCanBeRead) {
    // Nothing has been signed in this test, so there is no such file. The folder below can be
    // opened but isn't a regular file, and -1 is no descriptor.
    EXPECT_EQ(trustOfInstaller(), Error::Unreadable);
    EXPECT_EQ(host::checkPublisher(m_machine.path()).trust, Error::Unreadable);
    EXPECT_EQ(host::checkPublisher(-1).trust, Error::Unreadable);
}

}  // namespace
