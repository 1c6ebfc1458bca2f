#pragma once

#include <bit>
#include <cstdint>
#include <optional>

namespace nspw {

// How a bitmap stores its pixels: packed, with each colour in some bits of one little-endian
// number, or as planes of YUV.
struct PixelFormat {
    enum YuvKind : uint8_t {
        Packed,
        I420,  // a chroma sample for each 2 x 2 pixels
        I444,
    };

    struct Channel {
        uint16_t max;  // its largest value; 0: there is no such channel
        uint8_t shift;

        constexpr int bits() const { return std::bit_width(max); }
        constexpr uint32_t mask() const { return shift < 32 ? uint32_t(max) << shift : 0; }
    };

    uint8_t bitsPerPixel = 0;
    uint8_t depth = 0;  // the bits that make a colour
    YuvKind yuvKind = Packed;
    bool grey = false;
    uint16_t redMax = 0, greenMax = 0, blueMax = 0, alphaMax = 0;
    uint8_t redShift = 0, greenShift = 0, blueShift = 0, alphaShift = 0;

    constexpr Channel red() const { return {redMax, redShift}; }
    constexpr Channel green() const { return {greenMax, greenShift}; }
    constexpr Channel blue() const { return {blueMax, blueShift}; }
    constexpr Channel alpha() const { return {alphaMax, alphaShift}; }

    constexpr uint32_t colourMask() const { return red().mask() | green().mask() | blue().mask(); }
    constexpr int bytesPerPixel() const { return (bitsPerPixel + 7) / 8; }
    constexpr bool isEmpty() const { return bitsPerPixel == 0 || depth == 0; }
    constexpr bool isPlanar() const { return yuvKind != Packed; }
};

// Alpha doesn't count: pixels with and without it can be copied as they are.
bool operator==(const PixelFormat& one, const PixelFormat& other);

namespace formats {

inline constexpr PixelFormat rgb332 = {.bitsPerPixel = 8,
                                       .depth = 8,
                                       .redMax = 7,
                                       .greenMax = 7,
                                       .blueMax = 3,
                                       .redShift = 5,
                                       .greenShift = 2};
inline constexpr PixelFormat rgb565 = {.bitsPerPixel = 16,
                                       .depth = 16,
                                       .redMax = 31,
                                       .greenMax = 63,
                                       .blueMax = 31,
                                       .redShift = 11,
                                       .greenShift = 5};
inline constexpr PixelFormat rgb24 = {.bitsPerPixel = 24,
                                      .depth = 24,
                                      .redMax = 255,
                                      .greenMax = 255,
                                      .blueMax = 255,
                                      .redShift = 16,
                                      .greenShift = 8};
// Bytes B, G, R, X, as the screen has them.
inline constexpr PixelFormat xrgb32 = {.bitsPerPixel = 32,
                                       .depth = 24,
                                       .redMax = 255,
                                       .greenMax = 255,
                                       .blueMax = 255,
                                       .redShift = 16,
                                       .greenShift = 8};
inline constexpr PixelFormat argb32 = {.bitsPerPixel = 32,
                                       .depth = 24,
                                       .redMax = 255,
                                       .greenMax = 255,
                                       .blueMax = 255,
                                       .alphaMax = 255,
                                       .redShift = 16,
                                       .greenShift = 8,
                                       .alphaShift = 24};
inline constexpr PixelFormat yuv420 = {
    .bitsPerPixel = 16, .depth = 16, .yuvKind = PixelFormat::I420};
inline constexpr PixelFormat yuv444 = {
    .bitsPerPixel = 16, .depth = 16, .yuvKind = PixelFormat::I444};

}  // namespace formats

struct ColourMasks {
    uint32_t red, green, blue;
};

// The format of a bitmap or display of the system, from what the system says of it. Without masks
// it is the usual one of that many bits.
PixelFormat pixelFormatOfBitmap(int bitsPerPixel, const std::optional<ColourMasks>& masks = {});

}  // namespace nspw
