#include "capture/pixels/pixel_format.h"

#include <tuple>

namespace nspw {
namespace {

PixelFormat::Channel channelOf(uint32_t mask) {
    if (mask == 0)
        return {0, 0};
    const int shift = std::countr_zero(mask);
    return {uint16_t(mask >> shift), uint8_t(shift)};
}

}  // namespace

bool operator==(const PixelFormat& one, const PixelFormat& other) {
    const auto compared = [](const PixelFormat& format) {
        // One bit a pixel is the same in every kind.
        const auto kind = format.bitsPerPixel == 1 ? PixelFormat::Packed : format.yuvKind;
        return std::tuple(format.bitsPerPixel, format.depth, kind, format.grey, format.redMax,
                          format.greenMax, format.blueMax, format.redShift, format.greenShift,
                          format.blueShift);
    };
    return compared(one) == compared(other);
}

PixelFormat pixelFormatOfBitmap(int bitsPerPixel, const std::optional<ColourMasks>& masks) {
    if (bitsPerPixel <= 8)
        return formats::rgb332;
    const bool is16 = bitsPerPixel == 16;
    const ColourMasks usual =
        is16 ? ColourMasks{0x7C00, 0x03E0, 0x001F} : ColourMasks{0xFF0000, 0x00FF00, 0x0000FF};
    const ColourMasks used = masks.value_or(usual);
    const auto red = channelOf(used.red);
    const auto green = channelOf(used.green);
    const auto blue = channelOf(used.blue);
    const auto alpha = channelOf(is16 && !masks ? 0x8000 : 0);
    return {.bitsPerPixel = uint8_t(bitsPerPixel),
            .depth = uint8_t(bitsPerPixel == 32 ? 24 : bitsPerPixel),
            .redMax = red.max,
            .greenMax = green.max,
            .blueMax = blue.max,
            .alphaMax = alpha.max,
            .redShift = red.shift,
            .greenShift = green.shift,
            .blueShift = blue.shift,
            .alphaShift = alpha.shift};
}

}  // namespace nspw
