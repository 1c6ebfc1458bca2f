#include "capture/pixels/bitmap_yuv.h"

namespace nspw {

BitmapBufferYUV::BitmapBufferYUV(int scale) : BitmapBuffer(formats::yuv420, {}, scale) {}

bool BitmapBufferYUV::Resize(Size size, const PixelFormat& format) {
    return format.isPlanar() && BitmapBuffer::Resize(size, format);
}

std::shared_ptr<BitmapBuffer> BitmapBufferYUV::createCompatible() const {
    return std::make_shared<BitmapBufferYUV>(scale());
}

}  // namespace nspw
