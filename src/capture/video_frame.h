#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "capture/gpu_scaler.h"
#include "capture/pixels/bitmap.h"
#include "capture/pixels/region.h"

namespace nspw {

// A picture of a display, wherever it lies. Any thread may read from it.
class VideoFrame {
public:
    explicit VideoFrame(Size size, Region changed = {});
    virtual ~VideoFrame() = default;

    Size size() const { return m_size; }
    int64_t time() const { return m_time; }              // monotonic milliseconds
    const Region& changed() const { return m_changed; }  // since the last one; empty: not known
    virtual bool isGpuResident() const = 0;

    // Packed pixels, or planes of YUV. Scaled only where that costs nothing, so look at the size of
    // what comes. Null when there was no memory for it.
    virtual std::shared_ptr<BitmapBuffer> toBitmap(const PixelFormat& format, Size size) = 0;
    std::shared_ptr<BitmapBuffer> toBitmap(const PixelFormat& format) {
        return toBitmap(format, size());
    }

private:
    const Size m_size;
    const int64_t m_time;
    const Region m_changed;
};

// One that still lies in a graphics adapter's memory, and keeps the adapter in use.
class VideoFrameD3D : public VideoFrame {
public:
    VideoFrameD3D(std::shared_ptr<host::Texture> texture, std::shared_ptr<ImageScalerD3D> scaler,
                  std::shared_ptr<std::recursive_mutex> deviceMutex);

    bool isGpuResident() const override { return true; }
    using VideoFrame::toBitmap;
    std::shared_ptr<BitmapBuffer> toBitmap(const PixelFormat& format, Size size) override;

private:
    std::shared_ptr<BitmapBuffer> convertThere(Size size);
    std::shared_ptr<BitmapBuffer> convertHere(const PixelFormat& format);

    const std::shared_ptr<host::Texture> m_texture;
    const std::shared_ptr<ImageScalerD3D> m_scaler;
    const std::shared_ptr<std::recursive_mutex> m_deviceMutex;
};

}  // namespace nspw
