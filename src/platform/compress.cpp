#include "platform/compress.h"

#include <zlib.h>

#include <boost/endian/conversion.hpp>
#include <limits>
#include <new>
#include <stdexcept>

namespace {

// The first byte of a packed text, before the length and the zlib stream; and that of a text
// stored as it is behind it.
constexpr uint8_t packedMark = 0xBC;
constexpr uint8_t storedMark = 0xB0;
constexpr size_t headerSize = 5;

// As much as the appliance may send of an unpacked text. A packed one can be a thousandth of what
// it claims to hold.
constexpr uint32_t largestText = 16 << 20;

}  // namespace

std::string compressString(std::string_view text, int type) {
    if (text.size() > std::numeric_limits<uint32_t>::max())
        throw std::length_error("text too long to be compressed");

    const int level = type == 1   ? Z_BEST_SPEED
                      : type == 3 ? Z_BEST_COMPRESSION
                                  : Z_DEFAULT_COMPRESSION;
    uLongf size = compressBound(text.size());
    std::string packed(headerSize + size, '\0');
    auto* out = reinterpret_cast<Bytef*>(packed.data());
    out[0] = packedMark;
    boost::endian::store_little_u32(out + 1, uint32_t(text.size()));
    if (compress2(out + headerSize, &size, reinterpret_cast<const Bytef*>(text.data()), text.size(),
                  level) != Z_OK)
        throw std::bad_alloc();
    packed.resize(headerSize + size);
    return packed;
}

std::string decompressString(std::string_view text) {
    if (text.empty())
        return {};
    const auto* in = reinterpret_cast<const Bytef*>(text.data());
    if (in[0] == storedMark)
        return std::string(text.substr(1));
    if (in[0] != packedMark)
        return std::string(text);
    if (text.size() < headerSize)
        return {};

    const uint32_t recorded = boost::endian::load_little_u32(in + 1);
    const size_t packedSize = text.size() - headerSize;
    if (recorded > largestText)
        return {};
    std::string unpacked(recorded, '\0');
    uLongf size = recorded;
    if (uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &size, in + headerSize, packedSize) !=
            Z_OK ||
        size != recorded)
        return {};
    return unpacked;
}
