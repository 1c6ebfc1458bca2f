/*
 * Computes digests with OpenSSL behind the Stream interface. Engine makes a DigestStream for an
 * algorithm, the base class passes it bytes until the result is taken, and finish() then closes
 * the OpenSSL context. Digests of a block of memory and of a file both go through such a stream.
 */
#include "crypto/hash.h"

#include <vector>

#include "crypto/openssl.h"
#include "host/openssl.h"
#include "platform/file.h"

namespace crypto::hash {

namespace {

class DigestStream : public Stream {
public:
    explicit DigestStream(Algorithm algorithm) : Stream(algorithm), m_context(EVP_MD_CTX_new()) {
        const EVP_MD* const digest = knownEvpDigest(algorithm);
        if (EVP_DigestInit_ex(m_context.get(), digest, nullptr) != 1)
            util::throwOpenSSLErrors(std::string("failed to initialize ") +
                                     EVP_MD_get0_name(digest) + " digest algorithm");
    }

private:
    void process(const void* data, size_t length) override {
        if (EVP_DigestUpdate(m_context.get(), data, length) != 1)
            util::throwOpenSSLErrors("failed to update digest");
    }
    // Runs once for a stream, because the base class keeps the result. The buffer gets its full
    // size beforehand, so OpenSSL needn't report a length.
    util::Buffer finish() override {
        util::Buffer digest(EVP_MD_CTX_get_size(m_context.get()));
        if (EVP_DigestFinal_ex(m_context.get(), digest.data(), nullptr) != 1)
            util::throwOpenSSLErrors("failed to finalize digest");
        return digest;
    }

    host::openssl::Owned<EVP_MD_CTX, EVP_MD_CTX_free> m_context;
};

}  // namespace

size_t Stream::hashSize() const {
    return Engine::hashSize(m_algorithm);
}

size_t Stream::blockSize() const {
    return Engine::blockSize(m_algorithm);
}

std::unique_ptr<Stream> Engine::createStream(Algorithm algorithm) const {
    return std::make_unique<DigestStream>(algorithm);
}

// The stream lives until the end of the statement, and final() returns by value, so the result
// outlasts it.
util::Buffer Engine::digest(Algorithm algorithm, const void* data, size_t length) const {
    return createStream(algorithm)->update(data, length).final();
}

size_t Engine::hashSize(Algorithm algorithm) {
    return EVP_MD_get_size(knownEvpDigest(algorithm, "Engine::hashSize -- "));
}

size_t Engine::blockSize(Algorithm algorithm) {
    return EVP_MD_get_block_size(knownEvpDigest(algorithm, "Engine::blockSize -- "));
}

const Engine& engine() {
    static const Engine instance;
    return instance;
}

std::string sha256OfFile(const CPath& path) {
    CFile file;
    if (!file.open(path, "rb"))
        return {};
    const auto digest = engine().createStream(Algorithm::SHA256);
    std::vector<char> piece(65536);
    // A count of zero means the end or an error. lastError() tells them apart, so that a file read
    // only in part doesn't get the digest of its first pieces.
    while (const size_t size = file.read(piece.data(), 1, piece.size()))
        digest->update(piece.data(), size);
    return file.lastError() ? std::string() : digest->final().toHex();
}

}  // namespace crypto::hash
