/*
 * Copies between random bitmaps and compares each pixel of the target with a colour worked out
 * from geometry alone. The source is painted with a smooth gradient, so a misplaced pixel shows as
 * a colour error in proportion to the distance. Span models each axis of the copy in logical
 * units, apart from the bitmaps' own arithmetic. Pixels outside the copy must stay exactly as they
 * were, those well inside must match within a tolerance, and a narrow band along the edges isn't
 * checked.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "capture/pixels/bitmap_yuv.h"
#include "capture/pixels/frame_buffer.h"

// Copies anything to anything and looks at the colours, whatever the way they took.

namespace nspw {
namespace {

struct Colour {
    double red, green, blue;

    // Exact equality is enough for untouched pixels, since the same bytes always decode to the
    // same numbers.
    bool operator==(const Colour&) const = default;
};

// The worst channel decides, so an error in one of them can't hide behind two good ones.
double distance(const Colour& one, const Colour& other) {
    return std::max({std::abs(one.red - other.red), std::abs(one.green - other.green),
                     std::abs(one.blue - other.blue)});
}

struct NamedFormat {
    const char* name;
    PixelFormat format;
};

constexpr PixelFormat packed(int bits, int depth, uint16_t red, uint16_t green, uint16_t blue,
                             int redShift, int greenShift, int blueShift) {
    return {.bitsPerPixel = uint8_t(bits),
            .depth = uint8_t(depth),
            .redMax = red,
            .greenMax = green,
            .blueMax = blue,
            .redShift = uint8_t(redShift),
            .greenShift = uint8_t(greenShift),
            .blueShift = uint8_t(blueShift)};
}

const NamedFormat allFormats[] = {
    {"332", formats::rgb332},
    {"565", formats::rgb565},
    {"555", packed(16, 15, 31, 31, 31, 10, 5, 0)},
    {"444", packed(16, 12, 15, 15, 15, 8, 4, 0)},
    {"24", packed(24, 24, 255, 255, 255, 16, 8, 0)},
    {"xRGB", formats::xrgb32},
    {"ARGB", formats::argb32},
    {"xBGR", packed(32, 24, 255, 255, 255, 0, 8, 16)},
    {"RGBx", packed(32, 24, 255, 255, 255, 24, 16, 8)},
    {"10 bits", packed(32, 30, 1023, 1023, 1023, 20, 10, 0)},
    {"I420", formats::yuv420},
    {"I444", formats::yuv444},
};

// Brings every channel to 0 to 255 whatever its width: 16 of at most 31 becomes 131.6. The shift
// binds more tightly than the mask.
double channelAt(uint32_t pixel, const PixelFormat::Channel& channel) {
    return (pixel >> channel.shift & channel.max) * 255.0 / channel.max;
}

// The inverse of channelAt(), rounded to the nearest step: 100 in a channel of at most 31 is
// stored as 12 and read back as 98.7.
uint32_t placed(double value, const PixelFormat::Channel& channel) {
    return uint32_t(std::lround(value / 255 * channel.max)) << channel.shift;
}

// In I420 a sample of chroma serves 2 x 2 pixels, so the pixel at 5 finds its own at 2. The
// reference lets write() use this as well.
uint8_t& sampleAt(const PixelBlock& block, size_t plane, int x, int y) {
    const int halved = plane > 0 && block.format().yuvKind == PixelFormat::I420 ? 1 : 0;
    return block.planes()[plane].row(y >> halved)[x >> halved];
}

// Planes hold luma from 16 up and chroma around 128. The results aren't clamped, so the random
// bytes of an unpainted target may decode to colours beyond 0 to 255; that does no harm where they
// are only compared with themselves.
Colour read(const PixelBlock& block, int x, int y) {
    const auto& format = block.format();
    if (format.isPlanar()) {
        const double luma = 1.164 * (sampleAt(block, 0, x, y) - 16);
        const double u = sampleAt(block, 1, x, y) - 128, v = sampleAt(block, 2, x, y) - 128;
        return {luma + 1.596 * v, luma - 0.813 * v - 0.391 * u, luma + 2.018 * u};
    }
    uint32_t pixel = 0;
    // A pixel may have fewer than 4 bytes and lie at any address, hence the copy into a zeroed
    // number. It puts the first byte lowest, as little-endian machines do.
    std::memcpy(&pixel, block.row(y) + x * format.bytesPerPixel(), size_t(format.bytesPerPixel()));
    return {channelAt(pixel, format.red()), channelAt(pixel, format.green()),
            channelAt(pixel, format.blue())};
}

void write(const PixelBlock& block, int x, int y, const Colour& colour) {
    const auto& format = block.format();
    if (format.isPlanar()) {
        const auto [r, g, b] = colour;
        // In I420 four pixels write the same samples of chroma and the last one wins. The gradient
        // is gentle enough for that to cost little.
        sampleAt(block, 0, x, y) = uint8_t(std::lround(16 + 0.257 * r + 0.504 * g + 0.098 * b));
        sampleAt(block, 1, x, y) = uint8_t(std::lround(128 - 0.148 * r - 0.291 * g + 0.439 * b));
        sampleAt(block, 2, x, y) = uint8_t(std::lround(128 + 0.439 * r - 0.368 * g - 0.071 * b));
        return;
    }
    // Alpha is set to its maximum, since the colours don't carry any.
    const uint32_t pixel = format.alpha().mask() | placed(colour.red, format.red()) |
                           placed(colour.green, format.green()) |
                           placed(colour.blue, format.blue());
    std::memcpy(block.row(y) + x * format.bytesPerPixel(), &pixel, size_t(format.bytesPerPixel()));
}

// Every place of a picture has its own colour, and neighbours have similar ones.
Colour colourOf(const PixelBlock& block, double x, double y) {
    // Staying between 60 and 190 leaves room for errors in both directions. The places are
    // fractions because the expected one often lies between two pixels.
    return {60 + 130 * x / block.width(), 60 + 130 * y / block.height(),
            190 - 130 * x / block.width()};
}

// Row 0 of a block is the top of the picture even when memory begins with the bottom row, so both
// kinds of bitmap are painted alike.
void paint(const BitmapBuffer& bitmap) {
    const auto block = bitmap.pixels();
    for (int y = 0; y < block.height(); ++y) {
        for (int x = 0; x < block.width(); ++x)
            write(block, x, y, colourOf(block, x, y));
    }
}

// The largest error that storing a colour may bring, taken from the coarsest channel: with a
// maximum of 15 a step is 17.
double stepOf(const PixelFormat& format) {
    return format.isPlanar() ? 4
                             : 255.0 / std::min({format.redMax, format.greenMax, format.blueMax});
}

// One axis of a copy, in logical units.
struct Span {
    int from, fromLength, to, toLength;

    // What unscaled copies leave of it.
    Span clipped(int sourceLength, int targetLength) const {
        // Cuts both sides by the same amount. From -5 to 10 with a length of 50, a source of 40
        // and a target of 30: begin is 5 and end is 20, which leaves 15 units from 0 to 15.
        // Without any overlap the length is zero or negative.
        const int begin = std::max({0, -from, -to});
        const int end = std::min({fromLength, sourceLength - from, targetLength - to});
        return {from + begin, end - begin, to + begin, end - begin};
    }

    // The place in the source, in pixels, of what a pixel of the target shows.
    double sourcePixel(int pixel, const BitmapBuffer& source, const BitmapBuffer& target,
                       bool isTurned) const {
        const double share = shareAt(pixel, target);
        // Pixel 15 of a target at scale 100 has its centre at 15.5. In a copy of 20 units to 10
        // that is a share of 0.275; of 40 units from 0 it makes 11, which at a source scale of 150
        // is 16.5, so pixel 16 after taking off the half.
        return (from + (isTurned ? 1 - share : share) * fromLength) * source.scale() / 100 - 0.5;
    }

    // How far a pixel of the target lies within the copy; negative: outside.
    double depth(int pixel, const BitmapBuffer& target) const {
        const double share = shareAt(pixel, target);
        return std::min(share, 1 - share) * toLength * target.scale() / 100;
    }

private:
    double shareAt(int pixel, const BitmapBuffer& target) const {
        // Measures at the pixel's centre: 0 is where the copy begins and 1 where it ends, so
        // pixels outside get less than 0 or more than 1.
        return ((pixel + 0.5) * 100 / target.scale() - to) / toLength;
    }
};

bool isBottomUp(const BitmapBuffer& bitmap) {
    return bitmap.flags() & BitmapBuffer::BottomUp;
}

class AnyCopy : public testing::Test {
protected:
    // Both ends belong to the range.
    int number(int from, int to) { return std::uniform_int_distribution(from, to)(m_random); }

    std::unique_ptr<BitmapBuffer> bitmap(const PixelFormat& format) {
        static constexpr int scales[] = {100, 100, 100, 50, 125, 150, 175};
        const int scale = scales[number(0, 6)];
        // Kinds 0 to 3 are the combinations of the flags AlignedRows and BottomUp, and 4 is a
        // frame buffer. Planes ignore the number.
        const int kind = number(0, 4);
        std::unique_ptr<BitmapBuffer> made;
        if (format.isPlanar())
            made = std::make_unique<BitmapBufferYUV>(scale);
        else if (kind == 4)
            made = std::make_unique<FrameBufferWin32>(scale);
        else
            made = std::make_unique<BitmapBuffer>(scale, unsigned(kind));
        // Sizes are logical: a width of 1 at scale 50 has no pixel at all, so bitmaps without
        // pixels occur, too.
        made->Resize({uint16_t(number(1, 60)), uint16_t(number(1, 60))}, format);
        return made;
    }

    // Mostly within the bitmaps, now and then anywhere.
    Span span(int sourceLength, int targetLength, bool isScaled) {
        const bool isAbsurd = number(0, 20) == 0;
        Span span{};
        span.to = isAbsurd ? number(-32768, 32767) : number(-20, targetLength - 1);
        if (isScaled) {
            // A scaled copy stays within its source. Otherwise blit() would shorten the target by
            // a rounded share, which Span doesn't model.
            span.from = number(0, sourceLength - 1);
            span.fromLength = number(1, sourceLength - span.from);
            span.toLength = isAbsurd ? number(1, 65535) : number(1, 100);
        } else {
            span.from = isAbsurd ? number(-32768, 32767) : number(-20, sourceLength - 1);
            span.fromLength = span.toLength = isAbsurd ? number(0, 65535) : number(0, 100);
        }
        return span;
    }

    // The fixed seed repeats the same rounds in every run, so the round named in a failure can be
    // found again.
    std::mt19937 m_random{15};
};

TEST_F(AnyCopy, showsTheSameColoursInTheSamePlaces) {
    for (int round = 0; round < 1500; ++round) {
        const auto& [sourceName, sourceFormat] = allFormats[number(0, std::size(allFormats) - 1)];
        const auto& [targetName, targetFormat] = allFormats[number(0, std::size(allFormats) - 1)];
        const auto source = bitmap(sourceFormat), target = bitmap(targetFormat);
        source->setSmoothing(number(0, 1));
        paint(*source);
        // A random background shows stray writes that might go unnoticed on black.
        target->fill(uint8_t(number(0, 255)));
        const PixelBlock painted = source->pixels(), result = target->pixels();
        // The block points into the target's memory and will show the copy, so the old pixels have
        // to be saved before it.
        const TemporaryBlock before(result);

        const bool isScaled = number(0, 1);
        Span x = span(source->size().width, target->size().width, isScaled);
        Span y = span(source->size().height, target->size().height, isScaled);
        const Rectangle from(int16_t(x.from), int16_t(y.from), uint16_t(x.fromLength),
                             uint16_t(y.fromLength));
        const Rectangle to(int16_t(x.to), int16_t(y.to), uint16_t(x.toLength),
                           uint16_t(y.toLength));
        // blit() takes equal sizes as an unscaled copy and clips both sides alike. Random lengths
        // of a scaled copy may be equal by chance, so the sizes decide here and not isScaled.
        if (from.size() == to.size()) {
            x = x.clipped(source->size().width, target->size().width);
            y = y.clipped(source->size().height, target->size().height);
        }
        SCOPED_TRACE(testing::Message()
                     << "round " << round << ", " << sourceName << " at " << source->scale()
                     << " to " << targetName << " at " << target->scale());
        const bool isCopied = source->blit(*target, from, to) > 0;
        // Packed pixels of 24 bits may be too much to ask, and so may very large planes.
        const bool isPossible = sourceFormat.bitsPerPixel != 24 &&
                                targetFormat.bitsPerPixel != 24 &&
                                std::max(x.toLength, y.toLength) < 10000;
        // Less than a whole source pixel may vanish in rounding, and a clipped length of 0 or
        // below has nothing to show.
        const bool isVisible =
            x.fromLength * source->scale() >= 100 && y.fromLength * source->scale() >= 100;

        // Edges are rounded, between planes to whole samples of chroma and whole pixels.
        const int edge = sourceFormat.isPlanar() && targetFormat.isPlanar() ? 8 : 3;
        // How much a channel changes from one pixel to the next at most: 5 when the shorter side
        // has 26 pixels.
        const double slope = 130.0 / std::min(painted.width(), painted.height());
        // When a picture shrinks, being off by one target pixel means several source pixels: 60
        // units shown on 20 at equal scales make it 3.
        const double pixelsInOne =
            std::max({1.0, double(x.fromLength) * source->scale() / x.toLength / target->scale(),
                      double(y.fromLength) * source->scale() / y.toLength / target->scale()});
        const double allowed =
            stepOf(sourceFormat) + stepOf(targetFormat) + edge * slope * pixelsInOne + 2;
        for (int row = 0; row < result.height(); ++row) {
            // Rectangles count rows in memory order, which for a bottom-up target begins at the
            // bottom: of 10 rows, the top one is 9.
            const int memoryRow = isBottomUp(*target) ? result.height() - 1 - row : row;
            for (int column = 0; column < result.width(); ++column) {
                const double depth =
                    std::min(x.depth(column, *target), y.depth(memoryRow, *target));
                const Colour now = read(result, column, row);
                // If blit() reports nothing, the whole target must be unchanged, not just what
                // lies outside.
                if (!isCopied || depth < -edge) {
                    ASSERT_EQ(now, read(*before, column, row)) << column << "," << row;
                    ASSERT_FALSE(isPossible && isVisible && depth > edge) << "nothing was copied";
                } else if (depth > edge) {
                    const double fromX = x.sourcePixel(column, *source, *target, false);
                    // Pictures stay upright between different row orders, so the copy then runs
                    // backwards in memory. The result still counts in the source's memory order,
                    // and colourOf() below needs it counted from the top.
                    const double fromY = y.sourcePixel(memoryRow, *source, *target,
                                                       isBottomUp(*source) != isBottomUp(*target));
                    const Colour expected = colourOf(
                        painted, fromX, isBottomUp(*source) ? painted.height() - 1 - fromY : fromY);
                    ASSERT_LE(distance(now, expected), allowed) << column << "," << row;
                }
            }
        }
    }
}

}  // namespace
}  // namespace nspw
