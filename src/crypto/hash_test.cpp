/*
 * Compares digests, MACs and the text forms of buffers with known values, and checks which errors
 * come for algorithms outside the enumerations. Most expected values are hexadecimal text, two
 * digits for a byte. The random generator has no known output, so its test looks only at whether
 * each byte of a buffer gets written.
 */
#include "crypto/hash.h"

#include <gmock/gmock.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include "crypto/mac.h"
#include "crypto/rand.h"
#include "host/testing.h"

using crypto::hash::Algorithm;
using crypto::hash::Engine;
using crypto::util::Buffer;
using host::failureOf;

namespace {

TEST(Hash, ofEachAlgorithm) {
    const struct {
        Algorithm algorithm;
        size_t blockSize;
        std::string ofNothing;
    } cases[] = {
        {Algorithm::MD5, 64, "d41d8cd98f00b204e9800998ecf8427e"},
        {Algorithm::SHA1, 64, "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {Algorithm::SHA224, 64, "d14a028c2a3a2bc9476102bb288234c415a2b01f828ea62ac5b3e42f"},
        {Algorithm::SHA256, 64, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {Algorithm::SHA384, 128,
         "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da274edebfe76f65fbd51ad2f1"
         "4898b95b"},
        {Algorithm::SHA512, 128,
         "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce47d0d13c5d85f2b0ff8318d2"
         "877eec2f63b931bd47417a81a538327af927da3e"},
    };
    for (const auto& [algorithm, blockSize, ofNothing] : cases) {
        // No bytes at all are valid input, even with a null pointer. The length of the expected
        // text also gives the digest size: 32 digits for MD5 mean 16 bytes.
        EXPECT_EQ(crypto::hash::engine().digest(algorithm, nullptr, 0).toHex(), ofNothing);
        EXPECT_EQ(Engine::hashSize(algorithm), ofNothing.size() / 2);
        EXPECT_EQ(Engine::blockSize(algorithm), blockSize);
    }
}

TEST(Hash, hasMd5WhereTheSystemAllowsOnlyWhatFipsHasApproved) {
    // This setting holds for the whole default library context, so the last line switches it back
    // for the tests that follow.
    ASSERT_EQ(EVP_default_properties_enable_fips(nullptr, 1), 1);
    EXPECT_EQ(crypto::hash::engine().digest(Algorithm::MD5, "a", 1).toHex(),
              "0cc175b9c0f1b6a831c399e269772661");
    // The digest must not leave an error in OpenSSL's queue either, where later code could take it
    // for its own.
    EXPECT_EQ(ERR_peek_error(), 0u);
    EVP_default_properties_enable_fips(nullptr, 0);
}

TEST(Hash, staysTheSameOnceItIsTaken) {
    const auto stream = crypto::hash::engine().createStream(Algorithm::SHA1);
    EXPECT_EQ(std::tuple(stream->algorithm(), stream->hashSize(), stream->blockSize()),
              std::tuple(Algorithm::SHA1, 20u, 64u));
    // The pieces "a" and "bc" must give the digest of "abc". The "d" comes after final() and must
    // change nothing.
    stream->update("a", 1).update("bc", 2);
    EXPECT_EQ(stream->final().toHex(), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(stream->update("d", 1).final().toHex(), "a9993e364706816aba3e25717850c26c9cd0d89d");
}

TEST(Mac, isAnHmac) {
    const auto hmac = [](Algorithm algorithm, const std::string& key, const std::string& text) {
        const security::SecureBuffer secret(key.data(), key.size(), 'p');
        return crypto::mac::engine()
            .create(crypto::mac::Algorithm::HMAC, algorithm, secret)
            ->update(text.data(), text.size())
            .final()
            .toHex();
    };
    EXPECT_EQ(hmac(Algorithm::SHA256, std::string(20, '\x0b'), "Hi There"),
              "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7");
    // The key of 131 bytes is longer than the 64-byte block of SHA-256, so HMAC uses the digest of
    // the key in its place. The empty key further down is the other extreme.
    EXPECT_EQ(hmac(Algorithm::SHA256, std::string(131, '\xaa'),
                   "Test Using Larger Than Block-Size Key - Hash Key First"),
              "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54");
    EXPECT_EQ(hmac(Algorithm::MD5, std::string(16, '\x0b'), "Hi There"),
              "9294727a3638bb1c13f48ef8158bfc9d");
    EXPECT_EQ(hmac(Algorithm::SHA256, "", "x"),
              "4cbc96099a6467ce002461f10549b4898265ebe6188b45efacc44293516e62c4");
}

TEST(Hash, knowsNoOtherAlgorithms) {
    const security::SecureBuffer key('p');
    const auto create = [&key](int mac, int hash) {
        crypto::mac::engine().create(crypto::mac::Algorithm(mac), Algorithm(hash), key);
    };
    // 0 and 7 lie just outside the range of 1 to 6. The enumeration has a fixed underlying type,
    // so casting such numbers to it is well defined.
    EXPECT_EQ(failureOf([] { Engine::hashSize(Algorithm(0)); }),
              "Engine::hashSize -- unimplemented hash algorithm -- 0");
    EXPECT_EQ(failureOf([] { Engine::blockSize(Algorithm(7)); }),
              "Engine::blockSize -- unimplemented hash algorithm -- 7");
    EXPECT_EQ(failureOf([] { crypto::hash::engine().createStream(Algorithm(-9)); }),
              "unimplemented hash algorithm -- -9");
    // Here the MAC number is accepted and the hash is wrong; in the next line hash 4 is SHA256 and
    // the MAC is wrong.
    EXPECT_EQ(failureOf([&] { create(1, 7); }), "unimplemented hash algorithm -- 7");
    EXPECT_EQ(failureOf([&] { create(2, 4); }), "unimplemented MAC algorithm -- 2");
}

TEST(Buffer, asText) {
    // The length is given because the first byte is a null, which would end a C string at once.
    const Buffer bytes("\0\xab\xff", 3);
    EXPECT_EQ(bytes.toHex(), "00abff");
    EXPECT_EQ(bytes.toBase64(), "AKv/");
    EXPECT_EQ(Buffer().toHex() + Buffer().toBase64(), "");
    // 10 << 20 is 10485760 bytes, the most that toHex() takes; one more is refused.
    EXPECT_EQ(Buffer(10 << 20).toHex().size(), 20u << 20);
    EXPECT_EQ(failureOf([] { Buffer((10 << 20) + 1).toHex(); }), "binLen too long [10485761]");
}

TEST(Rand, fillsTheWholeBuffer) {
    Buffer bytes(50), seen(50);
    // In a single round about 18 of 100 buffers of 50 random bytes would hold a zero somewhere.
    // Over 20 rounds joined by OR, a given byte stays zero with a chance of 1 in 2^160, so a zero
    // left at the end points to a byte that fill() doesn't reach.
    for (int i = 0; i < 20; ++i) {  // any byte may come out as zero now and then
        crypto::rand::engine().fill(bytes.data(), bytes.size());
        for (size_t at = 0; at < bytes.size(); ++at)
            seen[at] |= bytes[at];
    }
    EXPECT_THAT(seen, testing::Each(testing::Ne(0)));
}

}  // namespace
