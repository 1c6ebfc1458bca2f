#include "capture/video_frame.h"

#include <libyuv/convert_argb.h>

#include <array>
#include <cstring>

#include "runtime/clocks.h"

namespace nspw {

using host::Texture;

VideoFrame::VideoFrame(Size size, Region changed)
    : m_size(size), m_time(clocks::monotonicMilliseconds()), m_changed(std::move(changed)) {}

VideoFrameD3D::VideoFrameD3D(std::shared_ptr<Texture> texture,
                             std::shared_ptr<ImageScalerD3D> scaler,
                             std::shared_ptr<std::recursive_mutex> deviceMutex)
    : VideoFrame({uint16_t(texture->width), uint16_t(texture->height)}),
      m_texture(std::move(texture)),
      m_scaler(std::move(scaler)),
      m_deviceMutex(std::move(deviceMutex)) {}

std::shared_ptr<BitmapBuffer> VideoFrameD3D::toBitmap(const PixelFormat& format, Size size) {
    const std::lock_guard lock(*m_deviceMutex);
    if (format.yuvKind == PixelFormat::I420) {
        if (auto bitmap = convertThere(size))
            return bitmap;
    }
    return convertHere(format);
}

std::shared_ptr<BitmapBuffer> VideoFrameD3D::convertThere(Size size) {
    if (size.isEmpty() || size.width % 2 || size.height % 2 || m_texture->width % 2 ||
        m_texture->height % 2)
        return nullptr;
    std::array<std::shared_ptr<Texture>, 3> planes;
    for (size_t i = 0; i < planes.size(); ++i) {
        const int part = i == 0 ? 1 : 2;
        planes[i] = m_scaler->device()->createTexture(size.width / part, size.height / part,
                                                      Texture::OneByte);
        if (!planes[i])
            return nullptr;
    }
    auto& [y, u, v] = planes;
    const bool isDone = size == this->size() ? m_scaler->convertBGRAtoI420(*m_texture, *y, *u, *v)
                                             : m_scaler->scaleAndConvert(*m_texture, *y, *u, *v);
    auto bitmap = std::make_shared<BitmapBuffer>(formats::yuv420, size);
    const PixelBlock block = bitmap->pixels();
    if (!isDone || block.isEmpty())
        return nullptr;
    for (size_t i = 0; i < planes.size(); ++i) {
        const Texture& plane = *planes[i];
        for (int row = 0; row < plane.height; ++row)
            std::memcpy(block.planes()[i].row(row), &plane.bytes[size_t(row * plane.stride())],
                        size_t(plane.width));
    }
    return bitmap;
}

std::shared_ptr<BitmapBuffer> VideoFrameD3D::convertHere(const PixelFormat& format) {
    auto packed = std::make_shared<BitmapBuffer>(formats::xrgb32, size());
    const PixelBlock block = packed->pixels();
    if (block.isEmpty())
        return nullptr;
    // Rotated frames have red and blue the other way round.
    const auto copy = m_texture->format == Texture::Rgba ? libyuv::ABGRToARGB : libyuv::ARGBCopy;
    copy(m_texture->bytes.data(), m_texture->stride(), block.row(0), int(block.stride()),
         block.width(), block.height());
    if (!format.isPlanar())
        return packed;
    auto planar = std::make_shared<BitmapBuffer>(format, size());
    return packed->blitUnscaled(*planar, packed->rectangle(), {}) ? planar : nullptr;
}

}  // namespace nspw
