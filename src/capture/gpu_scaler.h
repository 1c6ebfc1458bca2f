#pragma once

#include <memory>

#include "host/desktop/duplication.h"

namespace nspw {

// Rotates, scales and converts frames in a graphics adapter's memory, so that only small results
// are read back. Its first act is to find out whether that is worth it: it times a scaled frame
// on the adapter and on the processor.
//
// Colours follow Rec. 709; those that the processor converts follow Rec. 601. Whoever uses it holds
// the adapter's mutex. What fails is logged and answers false.
class ImageScalerD3D {
public:
    explicit ImageScalerD3D(std::shared_ptr<host::GraphicsDevice> device);

    const std::shared_ptr<host::GraphicsDevice>& device() const { return m_device; }
    bool gpuPreferred() const { return m_gpuPreferred; }

    bool scale(const host::Texture& from, host::Texture& to);
    // Planes of one byte; those of the colours have half the width and height.
    bool convertBGRAtoI420(const host::Texture& from, host::Texture& y, host::Texture& u,
                           host::Texture& v);
    bool scaleAndConvert(const host::Texture& from, host::Texture& y, host::Texture& u,
                         host::Texture& v);
    bool rotate(const host::Texture& from, host::Texture& to, host::Rotation rotation);

private:
    void calibrate();

    const std::shared_ptr<host::GraphicsDevice> m_device;
    bool m_gpuPreferred = false;
};

}  // namespace nspw
