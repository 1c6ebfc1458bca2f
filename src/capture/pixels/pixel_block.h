#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "capture/pixels/pixel_format.h"

namespace nspw {

// Pixels in memory: a rectangle of a bitmap as drawing and conversions see it, in real pixels and
// from its upper row down. The stride of a picture that is stored upside down is negative.
class PixelBlock {
public:
    struct Plane {
        uint8_t* data = nullptr;
        ptrdiff_t stride = 0;
        size_t rowBytes = 0;
        int rows = 0;

        uint8_t* row(int y) const { return data + y * stride; }
    };

    PixelBlock() = default;
    // Says how large the planes are. Where they lie is up to the caller.
    PixelBlock(const PixelFormat& format, int width, int height);

    const PixelFormat& format() const { return m_format; }
    int width() const { return m_width; }
    int height() const { return m_height; }
    bool isEmpty() const { return m_width <= 0 || m_height <= 0; }

    // Y, U and V, or the only one of packed pixels.
    std::span<Plane> planes() { return {m_planes.data(), m_format.isPlanar() ? 3U : 1U}; }
    std::span<const Plane> planes() const {
        return {m_planes.data(), m_format.isPlanar() ? 3U : 1U};
    }
    // Of packed pixels.
    uint8_t* row(int y) const { return m_planes[0].row(y); }
    ptrdiff_t stride() const { return m_planes[0].stride; }

    // It must lie in the block. Its chroma are all the samples that its pixels have a share in.
    PixelBlock part(int x, int y, int width, int height) const;

    bool overlaps(const PixelBlock& other) const;

private:
    // For a block that begins at that pixel of a bitmap.
    void measurePlanes(int x, int y);
    int pixelsPerSample(size_t plane) const {
        return plane > 0 && m_format.yuvKind == PixelFormat::I420 ? 2 : 1;
    }
    size_t sampleSize() const { return m_format.isPlanar() ? 1 : size_t(m_format.bytesPerPixel()); }

    PixelFormat m_format;
    int m_width = 0;
    int m_height = 0;
    std::array<Plane, 3> m_planes;
};

// Copies what both planes have room for. They may overlap when their strides are equal.
void copyRows(const PixelBlock::Plane& source, const PixelBlock::Plane& target);
void fillRows(const PixelBlock::Plane& plane, uint8_t byte);

// Samples of YUV.
inline constexpr uint8_t blackLuma = 16;
inline constexpr uint8_t greyChroma = 128;

// A block with memory of its own, for what lies between two conversions. Its pixels have no value
// yet, unless it is a copy.
class TemporaryBlock {
public:
    TemporaryBlock(const PixelFormat& format, int width, int height);
    explicit TemporaryBlock(const PixelBlock& copied);

    const PixelBlock& operator*() const { return m_block; }

private:
    PixelBlock m_block;
    std::unique_ptr<uint8_t[]> m_bytes;
};

}  // namespace nspw
