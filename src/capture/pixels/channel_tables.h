#pragma once

#include <array>
#include <cstdint>

#include "capture/pixels/pixel_format.h"

// One colour of packed pixels, taken apart and put together again by way of 8 bits.
namespace nspw {

// By the value that a ChannelReader reads.
using ChannelTable = std::array<uint32_t, 256>;

// Takes a channel's value out of a pixel. Of more than 8 bits it is the upper 8; a channel that
// isn't there reads as 0.
class ChannelReader {
public:
    explicit ChannelReader(const PixelFormat::Channel& channel)
        : m_shift(channel.shift % 32), m_max(channel.mask() >> m_shift) {
        if (const int bits = std::bit_width(m_max); bits > 8)
            m_excess = bits - 8;
    }

    uint32_t operator()(uint32_t pixel) const { return (pixel >> m_shift & m_max) >> m_excess; }
    uint32_t max() const { return m_max >> m_excess; }

private:
    int m_shift;
    uint32_t m_max;
    int m_excess = 0;
};

enum class Widening {
    RepeatBits,  // white stays white
    Multiply,    // by a whole number: white of 5 bits becomes 248
};

// The values of a channel as 8 bits.
ChannelTable eightBitValues(const PixelFormat::Channel& channel, Widening widening);

// What 8-bit values are in a pixel that has the channel.
ChannelTable placedValues(const PixelFormat::Channel& channel);

}  // namespace nspw
