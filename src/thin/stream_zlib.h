#pragma once

#include <zlib.h>

#include <optional>
#include <string>
#include <string_view>

namespace nspw {

// Packs and unpacks the messages of one connection. Each direction is one stream that never ends,
// so that a message may refer to what stood in earlier ones: the peer has to unpack all of them in
// the same order.
class StreamZlib {
public:
    StreamZlib();
    ~StreamZlib();
    StreamZlib(const StreamZlib&) = delete;
    StreamZlib& operator=(const StreamZlib&) = delete;

    // None when it fails. The stream is of no use then.
    std::optional<std::string> compress(std::string_view text);
    // Also fails when the text would be of `limit` bytes or more. Takes the beginning of another
    // stream at any time.
    std::optional<std::string> decompress(std::string_view packed, size_t limit);

    // Whether it looks like the beginning of a stream.
    static bool isBeginning(std::string_view packed);

private:
    z_stream m_deflate{};
    z_stream m_inflate{};
};

}  // namespace nspw
