/*
 * Feeds the same piece again and again into a SHA-256 stream of this program and into one of
 * OpenSSL, and sums up the time of each. Both digests are compared in each iteration, which also
 * keeps the work from being optimized away. The counter is a ratio of times, so here less is
 * better, and one means no overhead.
 */
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <chrono>
#include <string>
#include <vector>

#include "crypto/hash.h"

// A large download, hashed in the pieces in which it arrives, beside the bare calls of OpenSSL.

namespace {

constexpr size_t pieceSize = 16 << 10;
// Together 2000 * 16384 = 32,768,000 bytes for each digest.
constexpr int pieces = 2000;

std::string hashWithOurs(const std::vector<char>& piece) {
    const auto stream = crypto::hash::engine().createStream(crypto::hash::Algorithm::SHA256);
    for (int i = 0; i < pieces; ++i)
        stream->update(piece.data(), piece.size());
    const auto digest = stream->final();
    return {digest.begin(), digest.end()};
}

std::string hashWithOpenssl(const std::vector<char>& piece) {
    // Created and freed within the timed call, as the stream is in `hashWithOurs`.
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    EVP_DigestInit_ex(context, EVP_sha256(), nullptr);
    for (int i = 0; i < pieces; ++i)
        EVP_DigestUpdate(context, piece.data(), piece.size());
    // SHA-256 has 32 bytes, so the length that OpenSSL could return isn't asked for.
    std::string digest(32, '\0');
    EVP_DigestFinal_ex(context, reinterpret_cast<unsigned char*>(digest.data()), nullptr);
    EVP_MD_CTX_free(context);
    return digest;
}

template <class Hash>
std::string timed(Hash hash, const std::vector<char>& piece, double& seconds) {
    const auto start = std::chrono::steady_clock::now();
    std::string digest = hash(piece);
    seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    return digest;
}

void hashStream(benchmark::State& state) {
    const std::vector<char> piece(pieceSize, 'x');
    double ours = 0, openssl = 0;
    for (auto _ : state) {
        // The two sides may be evaluated in either order, which does no harm, as each adds to its
        // own sum.
        if (timed(hashWithOurs, piece, ours) != timed(hashWithOpenssl, piece, openssl))
            state.SkipWithError("the digests differ");
    }
    state.counters["ours/openssl"] = ours / openssl;
}
BENCHMARK(hashStream)->Unit(benchmark::kMillisecond)->MinTime(3);

}  // namespace
