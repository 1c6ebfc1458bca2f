#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "capture/pixels/pixel_format.h"

namespace nspw {

// Pixels in memory: a rectangle of a bitmap as drawing and conversions see it, in real pixels and
// from its upper row down. The stride of a picture that is stored upside down is negative.
struct PixelBlock {
    struct Plane {
        uint8_t* data = nullptr;
        ptrdiff_t stride = 0;
    };

    PixelFormat format;
    int width = 0;
    int height = 0;
    std::array<Plane, 3> planes;  // Y, U, V; packed pixels have only the first

    bool isEmpty() const { return width <= 0 || height <= 0; }
    uint8_t* row(int y) const { return planes[0].data + y * planes[0].stride; }
};

}  // namespace nspw
