#include "crypto/asymmetric.h"

#include <gmock/gmock.h>
#include <openssl/err.h>

#include <fstream>

#include "host/process.h"
#include "host/testing.h"

using crypto::asymmetric::engine;
using crypto::hash::Algorithm;
using crypto::util::Buffer;
using host::failureOf;
using testing::StartsWith;

namespace {

class Signature : public testing::Test {
protected:
    ~Signature() override { EXPECT_EQ(ERR_peek_error(), 0u); }

    bool verify(const std::string& text, const Buffer& signature,
                Algorithm algorithm = Algorithm::SHA256) const {
        return engine().verifySignature(text.data(), text.size(), algorithm, signature, m_public);
    }

    const std::tuple<std::string, security::SecureBuffer> m_keys = engine().createRSAKeyPair(2048);
    const std::string& m_public = std::get<0>(m_keys);
    const security::SecureBuffer& m_private = std::get<1>(m_keys);
};

TEST_F(Signature, fitsItsTextOnly) {
    const auto stream = engine().createSignStream(Algorithm::SHA256, m_private);
    Buffer signature = stream->update("he", 2).update("llo", 3).final();
    EXPECT_EQ(signature.size(), 256u);
    EXPECT_EQ(stream->update("x", 1).final(), signature);

    EXPECT_TRUE(verify("hello", signature));
    EXPECT_FALSE(verify("hellO", signature));
    EXPECT_FALSE(verify("hello", signature, Algorithm::SHA384));
    EXPECT_TRUE(engine().isSignatureOf(signature, m_public));
    signature[100] ^= 1;
    EXPECT_FALSE(verify("hello", signature));
    EXPECT_FALSE(verify("hello", Buffer()));
    EXPECT_FALSE(engine().isSignatureOf(signature, m_public));
}

TEST_F(Signature, isDecidedOnce) {
    const Buffer signature =
        engine().createSignStream(Algorithm::SHA1, m_private)->update("a", 1).final();
    const auto stream = engine().createVerifyStream(Algorithm::SHA1, signature, m_public);
    EXPECT_TRUE(stream->update("a", 1).verify());
    EXPECT_TRUE(stream->update("b", 1).verify());
}

TEST_F(Signature, isWhatOtherProgramsExpect) {
    const host::TestHost machine;
    const auto write = [&](const std::string& name, const void* data, size_t size) {
        std::ofstream(machine.path() + name).write(static_cast<const char*>(data), size);
        return machine.path() + name;
    };
    const Buffer signature =
        engine().createSignStream(Algorithm::SHA512, m_private)->update("hello", 5).final();
    const auto checked = host::run({"openssl", "dgst", "-sha512", "-keyform", "DER", "-verify",
                                    write("key", m_public.data(), m_public.size()), "-signature",
                                    write("signature", signature.data(), signature.size()),
                                    write("text", "hello", 5)});
    EXPECT_EQ(checked->text, "Verified OK\n");
}

TEST_F(Signature, needsAKey) {
    const std::string pem = "-----BEGIN PUBLIC KEY-----\n";
    EXPECT_THAT(failureOf([&] { engine().verifySignature("", 0, Algorithm::SHA256, {}, pem); }),
                StartsWith("failed to decode RSA public key for verifying with RSA : ("));
    EXPECT_THAT(failureOf([&] {
                    engine().createSignStream(Algorithm::SHA256, {pem.data(), pem.size(), 'n'});
                }),
                StartsWith("failed to decode RSA private key for signing with RSA : ("));
    EXPECT_EQ(failureOf([&] { engine().createSignStream(Algorithm(7), m_private); }),
              "unimplemented digest algorithm (7)");
    EXPECT_THAT(
        failureOf([] { engine().createRSAKeyPair(16); }),
        StartsWith("failed to configure the number of bits when generating RSA keypair of 16 "
                   "bits : ("));
}

}  // namespace
