#pragma once

#include <cstring>
#include <functional>
#include <vector>

#include "capture/pixels/bitmap.h"

namespace nspw {

inline uint32_t pixelAt(const BitmapBuffer& bitmap, int x, int y) {
    const PixelBlock block = bitmap.pixels();
    const auto size = size_t(block.format().bytesPerPixel());
    uint32_t pixel = 0;
    std::memcpy(&pixel, block.row(y) + size_t(x) * size, size);
    return pixel;
}

inline void paint(const BitmapBuffer& bitmap, const std::function<uint32_t(int x, int y)>& pixel) {
    const PixelBlock block = bitmap.pixels();
    const auto size = size_t(block.format().bytesPerPixel());
    for (int y = 0; y < block.height(); ++y) {
        for (int x = 0; x < block.width(); ++x) {
            const uint32_t value = pixel(x, y);
            std::memcpy(block.row(y) + size_t(x) * size, &value, size);
        }
    }
}

// Row by row.
inline std::vector<uint32_t> pixelsOf(const BitmapBuffer& bitmap) {
    std::vector<uint32_t> pixels;
    const PixelBlock block = bitmap.pixels();
    for (int y = 0; y < block.height(); ++y) {
        for (int x = 0; x < block.width(); ++x)
            pixels.push_back(pixelAt(bitmap, x, y));
    }
    return pixels;
}

}  // namespace nspw
