#include "capture/pixels/pixel_block.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace nspw {
namespace {

std::pair<uintptr_t, uintptr_t> extent(const PixelBlock::Plane& plane) {
    const auto first = uintptr_t(plane.data);
    const auto last = uintptr_t(plane.row(plane.rows - 1));
    return {std::min(first, last), std::max(first, last) + plane.rowBytes};
}

}  // namespace

PixelBlock::PixelBlock(const PixelFormat& format, int width, int height)
    : m_format(format), m_width(width), m_height(height) {
    measurePlanes(0, 0);
}

void PixelBlock::measurePlanes(int x, int y) {
    for (size_t i = 0; i < planes().size(); ++i) {
        const int pixelsPerSample = this->pixelsPerSample(i);
        const auto samples = [=](int at, int length) {
            return (at + length + pixelsPerSample - 1) / pixelsPerSample - at / pixelsPerSample;
        };
        m_planes[i].rowBytes = size_t(samples(x, m_width)) * sampleSize();
        m_planes[i].rows = samples(y, m_height);
    }
}

PixelBlock PixelBlock::part(int x, int y, int width, int height) const {
    PixelBlock part(m_format, width, height);
    part.measurePlanes(x, y);
    for (size_t i = 0; i < planes().size(); ++i) {
        part.m_planes[i].stride = m_planes[i].stride;
        part.m_planes[i].data =
            m_planes[i].row(y / pixelsPerSample(i)) + size_t(x / pixelsPerSample(i)) * sampleSize();
    }
    return part;
}

bool PixelBlock::overlaps(const PixelBlock& other) const {
    for (const auto& plane : planes()) {
        for (const auto& otherPlane : other.planes()) {
            const auto [begin, end] = extent(plane);
            const auto [otherBegin, otherEnd] = extent(otherPlane);
            if (begin < otherEnd && otherBegin < end)
                return true;
        }
    }
    return false;
}

void copyRows(const PixelBlock::Plane& source, const PixelBlock::Plane& target) {
    // Towards higher addresses the highest row has to go first, lest it be overwritten.
    const bool upwards = target.data > source.data;
    const bool lastFirst = upwards == (target.stride > 0);
    const int rows = std::min(source.rows, target.rows);
    for (int row = 0; row < rows; ++row) {
        const int y = lastFirst ? rows - 1 - row : row;
        std::memmove(target.row(y), source.row(y), std::min(source.rowBytes, target.rowBytes));
    }
}

void fillRows(const PixelBlock::Plane& plane, uint8_t byte) {
    for (int y = 0; y < plane.rows; ++y)
        std::memset(plane.row(y), byte, plane.rowBytes);
}

TemporaryBlock::TemporaryBlock(const PixelFormat& format, int width, int height)
    : m_block(format, width, height) {
    size_t size = 0;
    for (const auto& plane : m_block.planes())
        size += plane.rowBytes * size_t(plane.rows);
    m_bytes = std::make_unique_for_overwrite<uint8_t[]>(size);

    uint8_t* data = m_bytes.get();
    for (auto& plane : m_block.planes()) {
        plane.data = data;
        plane.stride = ptrdiff_t(plane.rowBytes);
        data += plane.rowBytes * size_t(plane.rows);
    }
}

TemporaryBlock::TemporaryBlock(const PixelBlock& copied)
    : TemporaryBlock(copied.format(), copied.width(), copied.height()) {
    for (size_t i = 0; i < copied.planes().size(); ++i)
        copyRows(copied.planes()[i], m_block.planes()[i]);
}

}  // namespace nspw
