#pragma once

#include "capture/pixels/bitmap.h"

namespace nspw {

// A bitmap for frames of YUV, in either kind of planes and no other format. Without another word
// it is 4:2:0.
//
// Copies from one to another move whole samples of chroma, so they may take a pixel more on each
// side than the rectangle has.
class BitmapBufferYUV : public BitmapBuffer {
public:
    explicit BitmapBufferYUV(int scale = 100);

    bool Resize(Size size, const PixelFormat& format) override;
    std::shared_ptr<BitmapBuffer> createCompatible() const override;
    void setView(BitmapBuffer&, const Rectangle&) override {}
};

}  // namespace nspw
