#include "thin/stream_zlib.h"

#include <array>
#include <limits>
#include <new>

#include "log/log.h"

namespace nspw {

namespace {

// `step` is deflate() or inflate().
std::optional<std::string> run(int (*step)(z_stream*, int), z_stream& stream, std::string_view in,
                               size_t limit) {
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(in.data()));
    stream.avail_in = uInt(in.size());
    std::string out;
    std::array<Bytef, 16384> room;
    do {
        stream.next_out = room.data();
        stream.avail_out = room.size();
        const int result = step(&stream, Z_SYNC_FLUSH);
        // When the last byte has just filled the room, the next call finds nothing to do.
        const bool isDone = result == Z_BUF_ERROR && !out.empty();
        if (result != Z_OK && result != Z_STREAM_END && !isDone) {
            LOGF(NSPW, DBG1, "zlib error: %d", result);
            return std::nullopt;
        }
        out.append(reinterpret_cast<char*>(room.data()), room.size() - stream.avail_out);
        if (out.size() >= limit)
            return std::nullopt;
    } while (stream.avail_out == 0);
    return stream.avail_in == 0 ? std::optional(std::move(out)) : std::nullopt;
}

}  // namespace

StreamZlib::StreamZlib() {
    // Messages are short, and connections rest for hours: less memory packs them as well.
    constexpr int window = 15, memoryLevel = 5;
    if (deflateInit2(&m_deflate, Z_DEFAULT_COMPRESSION, Z_DEFLATED, window, memoryLevel,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
    if (inflateInit(&m_inflate) != Z_OK) {
        deflateEnd(&m_deflate);
        throw std::bad_alloc();
    }
}

StreamZlib::~StreamZlib() {
    deflateEnd(&m_deflate);
    inflateEnd(&m_inflate);
}

std::optional<std::string> StreamZlib::compress(std::string_view text) {
    return run(deflate, m_deflate, text, std::numeric_limits<size_t>::max());
}

std::optional<std::string> StreamZlib::decompress(std::string_view packed, size_t limit) {
    auto text = run(inflate, m_inflate, packed, limit);
    if (!text && isBeginning(packed)) {
        inflateReset(&m_inflate);
        text = run(inflate, m_inflate, packed, limit);
    }
    return text;
}

bool StreamZlib::isBeginning(std::string_view packed) const {
    if (packed.size() < 2)
        return false;
    const auto method = uint8_t(packed[0]), flags = uint8_t(packed[1]);
    return (method & 0x0F) == Z_DEFLATED && (method << 8 | flags) % 31 == 0;
}

}  // namespace nspw
