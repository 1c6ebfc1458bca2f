#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace nspw {

// Packs and unpacks the messages of one connection. Each direction is one stream that never ends,
// so that a message may refer to what stood in earlier ones: the peer has to unpack all of them in
// the same order.
class StreamCodec {
public:
    StreamCodec() = default;
    virtual ~StreamCodec() = default;
    StreamCodec(const StreamCodec&) = delete;
    StreamCodec& operator=(const StreamCodec&) = delete;

    // None when it fails. The stream is of no use then.
    virtual std::optional<std::string> compress(std::string_view text) = 0;
    // Also fails when the text would be of `limit` bytes or more. Takes the beginning of another
    // stream at any time.
    virtual std::optional<std::string> decompress(std::string_view packed, size_t limit) = 0;

    // Whether it looks like the beginning of a stream.
    virtual bool isBeginning(std::string_view packed) const = 0;
};

}  // namespace nspw
