#include "capture/pointer_image.h"

#include <algorithm>
#include <cstring>

namespace nspw {

namespace {

constexpr uint32_t opaque = 0xFF000000;

// Red and blue at once, as there is room between them.
uint32_t blend(uint32_t over, uint32_t under) {
    const uint32_t alpha = over >> 24;
    if (alpha == 0)
        return under;
    if (alpha == 255)
        return over;
    const auto mix = [&](uint32_t mask, uint32_t half) {
        return (((((over & mask) - (under & mask)) * alpha + half) >> 8) + (under & mask)) & mask;
    };
    return mix(0xFF00, 0x8000) | mix(0xFF00FF, 0x800080) | opaque;
}

bool mix(const PixelBlock& over, const PixelBlock& under) {
    for (int y = 0; y < under.height(); ++y) {
        const uint8_t* from = over.row(y);
        uint8_t* to = under.row(y);
        for (int x = 0; x < under.width(); ++x, from += 4, to += 4) {
            uint32_t upper, lower;
            std::memcpy(&upper, from, 4);
            std::memcpy(&lower, to, 4);
            const uint32_t mixed = blend(upper, lower);
            std::memcpy(to, &mixed, 4);
        }
    }
    return true;
}

}  // namespace

PointerImage::PointerImage() : BitmapBuffer(formats::argb32, {}) {
    lockFormat();
}

void PointerImage::clear() {
    BitmapBuffer::clear();
    hotspot = {};
}

namespace {

Point hotspotOf(const BitmapBuffer& bitmap) {
    const auto* const image = dynamic_cast<const PointerImage*>(&bitmap);
    return image ? image->hotspot : Point();
}

}  // namespace

void PointerImage::assignBitmap(const BitmapBuffer& source) {
    BitmapBuffer::assignBitmap(source);
    hotspot = hotspotOf(source);
}

void PointerImage::setView(BitmapBuffer& parent, const Rectangle& part) {
    BitmapBuffer::setView(parent, part);
    hotspot = hotspotOf(parent);
}

int PointerImage::copyScaledTo(BitmapBuffer& target, const Rectangle& from,
                               const Rectangle& to) const {
    if (dynamic_cast<PointerImage*>(&target))
        return BitmapBuffer::copyScaledTo(target, from, to);
    const Copy copy = scaledCopy(target, from, to);
    return copy.rows > 0 && blendBitmap(copy.source, copy.target, copy.picture, mix) ? copy.rows
                                                                                     : 0;
}

int PointerImage::copyRectTo(BitmapBuffer& target, const Rectangle& from, Point to) const {
    if (dynamic_cast<PointerImage*>(&target))
        return BitmapBuffer::copyRectTo(target, from, to);
    const Copy copy = unscaledCopy(target, from, to);
    return copy.rows > 0 && blendBitmap(copy.source, copy.target, copy.picture, mix) ? copy.rows
                                                                                     : 0;
}

namespace {

// Where the mask lets the screen through, any colour inverts it.
void applyMask(std::vector<uint32_t>& pixels, const std::vector<bool>& mask, int width) {
    bool inverts = false;
    for (size_t i = 0; i < pixels.size(); ++i) {
        if (!mask[i]) {
            pixels[i] ^= opaque;
        } else if (pixels[i]) {
            pixels[i] = opaque;
            inverts = true;
        }
    }
    if (!inverts)
        return;
    const int height = int(pixels.size()) / width;
    const auto isBlack = [&](int x, int y) {
        return x >= 0 && y >= 0 && x < width && y < height &&
               pixels[size_t(y * width + x)] == opaque;
    };
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            uint32_t& pixel = pixels[size_t(y * width + x)];
            if (pixel == 0 &&
                (isBlack(x - 1, y) || isBlack(x + 1, y) || isBlack(x, y - 1) || isBlack(x, y + 1)))
                pixel = 0xFFFFFFFF;
        }
    }
}

uint32_t premultiplied(uint32_t pixel) {
    const uint32_t alpha = pixel >> 24;
    const auto channel = [&](int shift) { return (pixel >> shift & 0xFF) * alpha / 255 << shift; };
    return alpha << 24 | channel(16) | channel(8) | channel(0);
}

}  // namespace

std::shared_ptr<PointerImage> pointerImageOfCursor(const host::Cursor& cursor) {
    auto image = std::make_shared<PointerImage>();
    const auto& [width, height, pixels] = cursor.picture;
    constexpr int largest = 1024;
    if (width <= 0 || height <= 0 || width > largest || height > largest ||
        pixels.size() != size_t(width) * size_t(height))
        return image;

    std::vector<uint32_t> drawn = pixels;
    const bool hasAlpha = std::ranges::any_of(pixels, [](uint32_t pixel) { return pixel >> 24; });
    if (!hasAlpha && cursor.mask.size() == pixels.size())
        applyMask(drawn, cursor.mask, width);
    std::ranges::transform(drawn, drawn.begin(), premultiplied);

    image->setSize({uint16_t(width), uint16_t(height)});
    const PixelBlock block = image->pixels();
    for (int y = 0; y < block.height(); ++y)
        std::memcpy(block.row(y), &drawn[size_t(y) * size_t(width)], size_t(width) * 4);
    image->hotspot = {int16_t(cursor.hotX), int16_t(cursor.hotY)};
    return image;
}

}  // namespace nspw
