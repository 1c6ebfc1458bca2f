#pragma once

#include <zlib.h>

#include "thin/stream_codec.h"

namespace nspw {

class StreamZlib : public StreamCodec {
public:
    StreamZlib();
    ~StreamZlib() override;

    std::optional<std::string> compress(std::string_view text) override;
    std::optional<std::string> decompress(std::string_view packed, size_t limit) override;
    bool isBeginning(std::string_view packed) const override;

private:
    z_stream m_deflate{};
    z_stream m_inflate{};
};

}  // namespace nspw
