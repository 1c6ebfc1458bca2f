#include "capture/pixels/channel_tables.h"

namespace nspw {
namespace {

// From the top down until 8 bits are full: 101 gives 10110110.
uint32_t repeatBits(uint32_t value, int bits) {
    uint32_t repeated = 0;
    for (int shift = 8 - bits; shift > -bits; shift -= bits)
        repeated |= shift >= 0 ? value << shift : value >> -shift;
    return repeated;
}

}  // namespace

ChannelTable eightBitValues(const PixelFormat::Channel& channel, Widening widening) {
    ChannelTable values = {};
    const uint32_t max = ChannelReader(channel).max();
    for (uint32_t value = 1; value <= max; ++value) {
        values[value] = widening == Widening::Multiply ? 255 / max * value
                                                       : repeatBits(value, std::bit_width(max));
    }
    return values;
}

ChannelTable placedValues(const PixelFormat::Channel& channel) {
    ChannelTable placed = {};
    const int bits = channel.bits();
    for (uint32_t value = 0; value < placed.size(); ++value) {
        const uint32_t fitting = bits <= 8 ? value >> (8 - bits) : value * 0x0101 >> (16 - bits);
        placed[value] = fitting << (channel.shift % 32) & channel.mask();
    }
    return placed;
}

}  // namespace nspw
