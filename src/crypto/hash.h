#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "crypto/buffer.h"
#include "platform/path.h"

namespace crypto::hash {

enum class Algorithm : int32_t { MD5 = 1, SHA1, SHA224, SHA256, SHA384, SHA512 };

// Takes bytes in pieces and makes a digest of them, or a MAC or a signature (mac.h, asymmetric.h).
//
//     const auto stream = crypto::hash::engine().createStream(Algorithm::SHA256);
//     while (const size_t count = file.read(buffer, 1, sizeof buffer))
//         stream->update(buffer, count);
//     const std::string digest = stream->final().toHex();
//
// final() gives the same bytes each time; what comes after the first call doesn't count.
class Stream {
public:
    virtual ~Stream() = default;

    Algorithm algorithm() const { return m_algorithm; }
    size_t hashSize() const;
    size_t blockSize() const;

    Stream& update(const void* data, size_t length) {
        if (m_result.empty())
            process(data, length);
        return *this;
    }
    util::Buffer final() {
        if (m_result.empty())
            m_result = finish();
        return m_result;
    }

protected:
    explicit Stream(Algorithm algorithm) : m_algorithm(algorithm) {}

    virtual void process(const void* data, size_t length) = 0;
    virtual util::Buffer finish() = 0;

private:
    const Algorithm m_algorithm;
    util::Buffer m_result;
};

// Throws std::runtime_error for an algorithm that isn't one of the above.
class Engine {
public:
    std::unique_ptr<Stream> createStream(Algorithm algorithm) const;
    util::Buffer digest(Algorithm algorithm, const void* data, size_t length) const;

    static size_t hashSize(Algorithm algorithm);
    static size_t blockSize(Algorithm algorithm);
};

const Engine& engine();

// The SHA-256 of a file in hexadecimal digits; empty when it can't be read.
std::string sha256OfFile(const CPath& path);

}  // namespace crypto::hash
