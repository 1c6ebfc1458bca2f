#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "capture/gpu_scaler.h"
#include "capture/pixels/bitmap.h"

namespace nspw {

// A picture of a display that still lies in a graphics adapter's memory. It keeps the adapter in
// use; any thread may read from it.
class VideoFrameD3D {
public:
    VideoFrameD3D(std::shared_ptr<host::Texture> texture, std::shared_ptr<ImageScalerD3D> scaler,
                  std::shared_ptr<std::recursive_mutex> deviceMutex);

    Size size() const;
    int64_t time() const { return m_time; }  // monotonic milliseconds

    // Packed pixels, or planes of YUV. Scaled only when the adapter can do that, so look at the
    // size of what comes. Null when there was no memory for it.
    std::shared_ptr<BitmapBuffer> toBitmap(const PixelFormat& format, Size size);
    std::shared_ptr<BitmapBuffer> toBitmap(const PixelFormat& format) {
        return toBitmap(format, size());
    }

private:
    std::shared_ptr<BitmapBuffer> convertThere(Size size);
    std::shared_ptr<BitmapBuffer> convertHere(const PixelFormat& format);

    const std::shared_ptr<host::Texture> m_texture;
    const std::shared_ptr<ImageScalerD3D> m_scaler;
    const std::shared_ptr<std::recursive_mutex> m_deviceMutex;
    const int64_t m_time;
};

}  // namespace nspw
