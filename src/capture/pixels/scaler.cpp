/*
 * Brings a picture, or a part of it, into another block while changing size, format or both. The
 * ScaledPicture says how large the whole would be and where in it the target begins; the target's
 * own size says how much is wanted. copyBitmap moves, converts or resamples, whichever the case
 * needs, and stretchBitmap prefers libyuv and falls back on it. What a step can't take goes
 * through a temporary block and a further call. All of them return false if a step fails.
 */
#include "capture/pixels/scaler.h"

#include <libyuv.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

#include "capture/pixels/channel_tables.h"
#include "capture/pixels/pixel_converter.h"
#include "capture/pixels/resampler.h"

namespace nspw {
namespace {

// libyuv only scales whole pictures: asked for a part it reads outside the source. It also refuses
// very large ones.
bool canUseLibyuv(const PixelBlock& source, const PixelBlock& target,
                  const ScaledPicture& picture) {
    return target.width() == picture.width && target.height() == picture.height &&
           std::max({source.width(), source.height(), picture.width, picture.height}) <= 32768;
}

// The sizes that withPixel can tell apart: it would take any other for one byte.
bool canResample(const PixelFormat& format) {
    return format.bitsPerPixel == 32 || format.bitsPerPixel == 16 || format.bitsPerPixel == 8;
}

// Calls with an empty pixel of so many bytes: the compiler has to know how many it copies.
template <class Call>
void withPixel(int bytes, Call call) {
    if (bytes == 4)
        call(uint32_t());
    else if (bytes == 2)
        call(uint16_t());
    else
        call(uint8_t());
}

// Takes rows of packed pixels apart into channels between 0 and 1.
class RowReader {
public:
    explicit RowReader(const PixelFormat& format)
        : m_pixelSize(format.bytesPerPixel()),
          m_readers{ChannelReader(format.red()), ChannelReader(format.green()),
                    ChannelReader(format.blue()), ChannelReader(format.alpha())} {
        const std::array channels{format.red(), format.green(), format.blue(), format.alpha()};
        for (size_t i = 0; i < channels.size(); ++i) {
            // The factor is 1/255, so 255 becomes 1. Done once for each table, this leaves read
            // with nothing but lookups.
            std::ranges::transform(eightBitValues(channels[i], Widening::Multiply),
                                   m_samples[i].begin(),
                                   [](uint32_t value) { return float(value) * 0.003921569F; });
        }
    }

    // The size of samples decides how many pixels are read, so the row must have at least that
    // many.
    void read(const uint8_t* row, std::vector<Resampler::Sample>& samples) const {
        withPixel(m_pixelSize, [&](auto pixel) {
            const auto channel = [&](size_t i) { return m_samples[i][m_readers[i](pixel)]; };
            for (auto& sample : samples) {
                // Copying bytes works whatever the alignment of the row.
                std::memcpy(&pixel, row, sizeof pixel);
                sample = Resampler::Sample{channel(0), channel(1), channel(2), channel(3)};
                row += sizeof pixel;
            }
        });
    }

private:
    int m_pixelSize;
    std::array<ChannelReader, 4> m_readers;
    std::array<std::array<float, 256>, 4> m_samples;
};

// Puts channels between 0 and 1 back into packed pixels. Bits that belong to no written channel
// are set to 1, so without alpha a target that has such bits becomes opaque.
class RowWriter {
public:
    RowWriter(const PixelFormat& format, bool withAlpha)
        : m_pixelSize(format.bytesPerPixel()),
          m_placed{placedValues(format.red()), placedValues(format.green()),
                   placedValues(format.blue()),
                   withAlpha ? placedValues(format.alpha()) : ChannelTable{}},
          m_rest(~(format.colourMask() | (withAlpha ? format.alpha().mask() : 0))) {}

    void write(const Resampler::Sample* samples, uint8_t* row, int width) const {
        withPixel(m_pixelSize, [&](auto pixel) {
            for (const Resampler::Sample& sample : std::span(samples, size_t(width))) {
                // The half makes the cast round to the nearest: 0.5 gives 127.5 + 0.5 = 128, and 1
                // gives 255.5, so 255. Samples have to be within 0 and 1, as the resampler's
                // default limits see to, because casting a float that doesn't fit is undefined.
                const Resampler::Sample bytes = sample * 255 + 0.5F;
                uint32_t placed = m_rest;
                for (size_t i = 0; i < m_placed.size(); ++i)
                    placed |= m_placed[i][uint8_t(bytes[i])];
                pixel = decltype(pixel)(placed);
                std::memcpy(row, &pixel, sizeof pixel);
                row += sizeof pixel;
            }
        });
    }

private:
    int m_pixelSize;
    std::array<ChannelTable, 4> m_placed;
    uint32_t m_rest;
};

bool resample(const PixelBlock& source, const PixelBlock& target, const ScaledPicture& picture) {
    if (!canResample(source.format()) || !canResample(target.format()))
        return false;
    Resampler resampler({.source = source.width(),
                         .target = picture.width,
                         .first = picture.x,
                         .count = target.width()},
                        {.source = source.height(),
                         .target = picture.height,
                         .first = picture.y,
                         .count = target.height()});
    const RowReader reader(source.format());
    // Alpha is passed on only from pixels of 4 bytes that have it.
    const RowWriter writer(target.format(),
                           source.format().bytesPerPixel() == 4 && source.format().alphaMax > 0);
    std::vector<Resampler::Sample> samples(size_t(source.width()));
    int written = 0;
    // Ends when the target is full, so source rows below what the wanted part needs aren't read.
    for (int y = 0; y < source.height() && written < target.height(); ++y) {
        reader.read(source.row(y), samples);
        // This also notices what went wrong in the constructor, as then the first row is already
        // refused.
        if (!resampler.putRow(samples.data()))
            return false;
        while (const auto* row = resampler.getRow())
            writer.write(row, target.row(written++), target.width());
    }
    return true;
}

void scalePlanes(const PixelBlock& source, const PixelBlock& target) {
    // Planes are paired by their index and each is scaled to the size of its counterpart, so the
    // two formats may differ in how finely they sample colour. The bytes of a row stand for its
    // width, which needs samples of one byte.
    for (size_t i = 0; i < source.planes().size(); ++i) {
        const auto &from = source.planes()[i], &to = target.planes()[i];
        libyuv::ScalePlane(from.data, int(from.stride), int(from.rowBytes), from.rows, to.data,
                           int(to.stride), int(to.rowBytes), to.rows, libyuv::kFilterBilinear);
    }
}

bool haveSameStrides(const PixelBlock& one, const PixelBlock& other) {
    return std::ranges::equal(one.planes(), other.planes(), {}, &PixelBlock::Plane::stride,
                              &PixelBlock::Plane::stride);
}

// Grey YUV is stored like any other.
bool areStoredAlike(const PixelFormat& one, const PixelFormat& other) {
    return one == other || (one.isPlanar() && one.yuvKind == other.yuvKind);
}

}  // namespace

bool copyBitmap(const PixelBlock& source, const PixelBlock& target, const ScaledPicture& picture) {
    const bool isSameSize = source.width() == picture.width && source.height() == picture.height;
    const bool canMove = isSameSize && areStoredAlike(source.format(), target.format());
    // Overlapping blocks are only worked on directly if rows merely move and the strides agree.
    // Otherwise writing the target could change source pixels that are still to be read. The
    // temporary block lives until the whole return expression is done, and so through the inner
    // call.
    if (source.overlaps(target) && !(canMove && haveSameStrides(source, target)))
        return copyBitmap(*TemporaryBlock(source), target, picture);

    const bool isYuvToYuv = source.format().isPlanar() && target.format().isPlanar();
    // Nothing to resample here: the wanted part is moved or converted. Two different kinds of YUV
    // go on instead, to be scaled plane by plane or by way of RGB.
    if (isSameSize && (canMove || !isYuvToYuv)) {
        const PixelBlock shown = source.part(picture.x, picture.y, target.width(), target.height());
        if (!canMove)
            return convertBitmap(shown, target);
        for (size_t i = 0; i < shown.planes().size(); ++i)
            copyRows(shown.planes()[i], target.planes()[i]);
        return true;
    }
    if (isYuvToYuv && canUseLibyuv(source, target, picture)) {
        scalePlanes(source, target);
        return true;
    }
    // The resampler path takes packed pixels only. The inner call gets a packed source and so
    // doesn't come back here.
    if (source.format().isPlanar()) {
        const TemporaryBlock rgb(formats::xrgb32, source.width(), source.height());
        return convertBitmap(source, *rgb) && copyBitmap(*rgb, target, picture);
    }
    // Here RGB is made at the target's size, after scaling, so only the wanted part is converted.
    if (target.format().isPlanar()) {
        const TemporaryBlock rgb(formats::xrgb32, target.width(), target.height());
        return resample(source, *rgb, picture) && convertBitmap(*rgb, target);
    }
    return resample(source, target, picture);
}

bool stretchBitmap(const PixelBlock& source, const PixelBlock& target, const ScaledPicture& picture,
                   bool smooth) {
    if (!canUseLibyuv(source, target, picture))
        return copyBitmap(source, target, picture);
    // ARGBScale gets 32-bit pixels on both sides and memory that doesn't overlap. The source is
    // converted first, and the target in a second nested call. Sizes stay the same, so libyuv
    // remains usable in both.
    if (source.format() != formats::xrgb32 || source.overlaps(target)) {
        const TemporaryBlock rgb(formats::xrgb32, source.width(), source.height());
        return copyBitmap(source, *rgb, {source.width(), source.height()}) &&
               stretchBitmap(*rgb, target, picture, smooth);
    }
    if (target.format() != formats::xrgb32) {
        const TemporaryBlock rgb(formats::xrgb32, target.width(), target.height());
        return stretchBitmap(source, *rgb, picture, smooth) && convertBitmap(*rgb, target);
    }
    // Not with the box filter: it looks at the corner of what falls together instead of its
    // centre, and for some sizes Debian's libyuv ends the process.
    return libyuv::ARGBScale(source.row(0), int(source.stride()), source.width(), source.height(),
                             target.row(0), int(target.stride()), target.width(), target.height(),
                             smooth ? libyuv::kFilterBilinear : libyuv::kFilterNone) == 0;
}

// Blends in two blocks of the target's size: over takes the scaled source with its alpha, under
// what the target shows now. mix works on these, and under is written back. The order matters, and
// as && stops at the first failure, the target isn't written before the mixing has succeeded.
bool blendBitmap(const PixelBlock& source, const PixelBlock& target, const ScaledPicture& picture,
                 Mixing mix) {
    const int width = target.width(), height = target.height();
    const TemporaryBlock over(formats::argb32, width, height);
    const TemporaryBlock under(formats::xrgb32, width, height);
    return copyBitmap(source, *over, picture) && copyBitmap(target, *under, {width, height}) &&
           mix(*over, *under) && copyBitmap(*under, target, {width, height});
}

}  // namespace nspw
