#pragma once

#include "capture/pixels/bitmap.h"
#include "runtime/signals.h"

namespace nspw {

// The bitmap that a display is captured into. It tells when it gets another size.
class FrameBuffer : public BitmapBuffer {
public:
    using BitmapBuffer::BitmapBuffer;
    ~FrameBuffer() override;

    void clear() override;
    std::shared_ptr<BitmapBuffer> createCompatible() const override;
    void setView(BitmapBuffer& parent, const Rectangle& part) override;
    bool Resize(Size size, const PixelFormat& format) override;

    // For those who capture: a bitmap, what has changed in it, and a flag of theirs.
    signals::signal<BitmapBuffer*, Region, bool> eventFrameUpdated;
    // The size and format that were asked for, also when the format is locked.
    signals::signal<Size, PixelFormat> eventSizeChanged;

    Region updateRegion;
};

// A frame buffer in the form that the screen is copied to: rows are aligned, a scaled copy to
// another one is quick instead of sharp, and pixels with alpha are blended into it.
class FrameBufferWin32 : public FrameBuffer {
public:
    explicit FrameBufferWin32(int scale = 100);
    static std::unique_ptr<FrameBufferWin32> create();

    std::shared_ptr<BitmapBuffer> createCompatible() const override;
    // Only of a whole frame buffer; any other part changes nothing.
    void setView(BitmapBuffer& parent, const Rectangle& part) override;

protected:
    int copyScaledTo(BitmapBuffer& target, const Rectangle& from,
                     const Rectangle& to) const override;
    int copyRectTo(BitmapBuffer& target, const Rectangle& from, Point to) const override;
};

}  // namespace nspw
