#include "capture/pixels/pixel_converter.h"

#include <libyuv.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "capture/pixels/channel_tables.h"

namespace nspw {
namespace {

enum class Way { RepeatBits, Multiply, GreyLevels };

// By bits a pixel, for packed pixels.
struct Pair {
    int from;
    int to;
    Way way;
};

constexpr Pair pairs[] = {
    {32, 32, Way::RepeatBits}, {32, 24, Way::RepeatBits}, {32, 16, Way::RepeatBits},
    {32, 8, Way::RepeatBits},  {32, 2, Way::GreyLevels},  {16, 32, Way::RepeatBits},
    {16, 24, Way::Multiply},   {16, 16, Way::Multiply},   {16, 8, Way::Multiply},
    {16, 2, Way::GreyLevels},  {8, 32, Way::Multiply},    {8, 16, Way::Multiply},
    {8, 8, Way::Multiply},     {8, 2, Way::GreyLevels},   {2, 32, Way::Multiply},
    {2, 16, Way::Multiply},    {2, 8, Way::Multiply},
};

struct LibyuvPair {
    PixelFormat from;
    PixelFormat to;
    int (*convert)(const uint8_t*, int, uint8_t*, int, int, int);
};

constexpr LibyuvPair libyuvPairs[] = {
    {formats::xrgb32, formats::rgb565, libyuv::ARGBToRGB565},
    {formats::xrgb32, formats::rgb24, libyuv::ARGBToRGB24},
    {formats::rgb565, formats::xrgb32, libyuv::RGB565ToARGB},
};

struct Rgb24 {
    explicit Rgb24(uint32_t pixel)
        : bytes{uint8_t(pixel), uint8_t(pixel >> 8), uint8_t(pixel >> 16)} {}
    uint8_t bytes[3];
};

// The compiler must see that writing pixels changes neither their number nor how they are
// converted, or it takes them one by one.
template <class From, class To, class Convert>
void convertPixels(const PixelBlock& source, const PixelBlock& target, Convert convert) {
    const auto width = size_t(source.width());
    for (int y = 0; y < source.height(); ++y) {
        const uint8_t* from = source.row(y);
        uint8_t* to = target.row(y);
        for (size_t x = 0; x < width; ++x) {
            From pixel;
            std::memcpy(&pixel, from + x * sizeof(From), sizeof(From));
            const To converted(convert(pixel));
            std::memcpy(to + x * sizeof(To), &converted, sizeof(To));
        }
    }
}

template <class From, class Convert>
void convertPixels(const PixelBlock& source, const PixelBlock& target, const Convert& convert) {
    switch (target.format().bytesPerPixel()) {
        case 1:
            return convertPixels<From, uint8_t>(source, target, convert);
        case 2:
            return convertPixels<From, uint16_t>(source, target, convert);
        case 3:
            return convertPixels<From, Rgb24>(source, target, convert);
        default:
            return convertPixels<From, uint32_t>(source, target, convert);
    }
}

template <class Convert>
void convertPixels(const PixelBlock& source, const PixelBlock& target, const Convert& convert) {
    switch (source.format().bytesPerPixel()) {
        case 1:
            return convertPixels<uint8_t>(source, target, convert);
        case 2:
            return convertPixels<uint16_t>(source, target, convert);
        default:
            return convertPixels<uint32_t>(source, target, convert);
    }
}

// The channels of a format that one converts from.
std::array<PixelFormat::Channel, 3> coloursOf(const PixelFormat& format) {
    if (format.bitsPerPixel == 2)
        return {{{3, 0}, {3, 0}, {3, 0}}};
    return {format.red(), format.green(), format.blue()};
}

// A channel that only loses bits: shifting alone moves it, which the compiler does for many pixels
// at once.
struct Narrowing {
    int down = 0;
    uint32_t mask = 0;
    int up = 0;

    uint32_t operator()(uint32_t pixel) const { return (pixel >> down & mask) << up; }

    static bool fits(const PixelFormat::Channel& from, const PixelFormat::Channel& to) {
        const auto isPlain = [](const PixelFormat::Channel& channel) {
            return channel.shift + channel.bits() <= 32 && std::has_single_bit(channel.max + 1U);
        };
        return isPlain(from) && isPlain(to) && to.max > 0 && to.bits() <= 8 &&
               from.bits() >= to.bits();
    }
    static Narrowing of(const PixelFormat::Channel& from, const PixelFormat::Channel& to) {
        return {from.shift + from.bits() - to.bits(), to.max, to.shift};
    }
};

void convertColours(const PixelBlock& source, const PixelBlock& target, Widening widening) {
    const auto from = coloursOf(source.format());
    const auto to =
        std::array{target.format().red(), target.format().green(), target.format().blue()};
    const uint32_t rest = ~target.format().colourMask();

    if (std::equal(from.begin(), from.end(), to.begin(), Narrowing::fits)) {
        const auto red = Narrowing::of(from[0], to[0]);
        const auto green = Narrowing::of(from[1], to[1]);
        const auto blue = Narrowing::of(from[2], to[2]);
        return convertPixels(source, target, [=](uint32_t pixel) {
            return red(pixel) | green(pixel) | blue(pixel) | rest;
        });
    }

    const std::array readers{ChannelReader(from[0]), ChannelReader(from[1]),
                             ChannelReader(from[2])};
    std::array<ChannelTable, 3> tables;
    for (size_t i = 0; i < tables.size(); ++i) {
        const auto placed = placedValues(to[i]);
        tables[i] = eightBitValues(from[i], widening);
        for (uint32_t& value : tables[i])
            value = placed[value];
    }
    convertPixels(source, target, [&](uint32_t pixel) {
        return tables[0][readers[0](pixel)] | tables[1][readers[1](pixel)] |
               tables[2][readers[2](pixel)] | rest;
    });
}

void convertToGreyLevels(const PixelBlock& source, const PixelBlock& target) {
    const auto from = coloursOf(source.format());
    const ChannelReader red(from[0]), green(from[1]), blue(from[2]);
    const auto reds = eightBitValues(from[0], Widening::Multiply);
    const auto greens = eightBitValues(from[1], Widening::Multiply);
    const auto blues = eightBitValues(from[2], Widening::Multiply);
    convertPixels(source, target, [&](uint32_t pixel) {
        return greyLevelOf(uint8_t(reds[red(pixel)]), uint8_t(greens[green(pixel)]),
                           uint8_t(blues[blue(pixel)])) >>
               6;
    });
}

bool convertPacked(const PixelBlock& source, const PixelBlock& target) {
    for (const auto& pair : libyuvPairs) {
        if (pair.from == source.format() && pair.to == target.format()) {
            return pair.convert(source.row(0), int(source.stride()), target.row(0),
                                int(target.stride()), source.width(), source.height()) == 0;
        }
    }
    const auto* pair = std::ranges::find_if(pairs, [&](const Pair& candidate) {
        return candidate.from == source.format().bitsPerPixel &&
               candidate.to == target.format().bitsPerPixel;
    });
    if (pair == std::end(pairs))
        return false;
    if (pair->way == Way::GreyLevels)
        convertToGreyLevels(source, target);
    else
        convertColours(source, target,
                       pair->way == Way::Multiply ? Widening::Multiply : Widening::RepeatBits);
    return true;
}

bool convertFromYuv(const PixelBlock& source, const PixelBlock& target) {
    if (target.format() != formats::xrgb32) {
        const TemporaryBlock rgb(formats::xrgb32, source.width(), source.height());
        return convertFromYuv(source, *rgb) && convertPacked(*rgb, target);
    }
    const auto convert =
        source.format().yuvKind == PixelFormat::I444 ? libyuv::I444ToARGB : libyuv::I420ToARGB;
    const auto yuv = source.planes();
    return convert(yuv[0].data, int(yuv[0].stride), yuv[1].data, int(yuv[1].stride), yuv[2].data,
                   int(yuv[2].stride), target.row(0), int(target.stride()), source.width(),
                   source.height()) == 0;
}

// Pixels that begin at an odd place share one sample more with their neighbours than libyuv writes.
void completeChroma(const PixelBlock::Plane& plane, int pixelWidth, int pixelHeight) {
    const auto written = size_t(pixelWidth + 1) / 2;
    const int writtenRows = (pixelHeight + 1) / 2;
    for (int y = 0; y < writtenRows && written < plane.rowBytes; ++y)
        plane.row(y)[written] = plane.row(y)[written - 1];
    if (writtenRows < plane.rows)
        std::memcpy(plane.row(writtenRows), plane.row(writtenRows - 1), plane.rowBytes);
}

bool convertToYuv(const PixelBlock& source, const PixelBlock& target) {
    if (source.format() != formats::xrgb32) {
        const TemporaryBlock rgb(formats::xrgb32, source.width(), source.height());
        return convertPacked(source, *rgb) && convertToYuv(*rgb, target);
    }
    const auto convert =
        target.format().yuvKind == PixelFormat::I444 ? libyuv::ARGBToI444 : libyuv::ARGBToI420;
    const auto yuv = target.planes();
    if (convert(source.row(0), int(source.stride()), yuv[0].data, int(yuv[0].stride), yuv[1].data,
                int(yuv[1].stride), yuv[2].data, int(yuv[2].stride), source.width(),
                source.height()) != 0)
        return false;
    for (const auto& chroma : yuv.subspan(1)) {
        if (target.format().grey)
            fillRows(chroma, greyChroma);
        else if (target.format().yuvKind == PixelFormat::I420)
            completeChroma(chroma, source.width(), source.height());
    }
    return true;
}

}  // namespace

bool convertBitmap(const PixelBlock& source, const PixelBlock& target) {
    if (source.format().isPlanar())
        return !target.format().isPlanar() && convertFromYuv(source, target);
    return target.format().isPlanar() ? convertToYuv(source, target)
                                      : convertPacked(source, target);
}

uint8_t greyLevelOf(uint8_t red, uint8_t green, uint8_t blue) {
    // Rec. 709, as ten thousandths. The bounds are 10, 55 and 90 percent of white.
    const int luminance = 2126 * red + 7152 * green + 722 * blue;
    if (luminance < 255'000)
        return 0;
    if (luminance < 1'402'500)
        return 84;
    return luminance < 2'295'000 ? 171 : 255;
}

}  // namespace nspw
