#include "capture/pixels/frame_buffer.h"

#include <libyuv.h>

namespace nspw {
namespace {

bool hasAlpha(const PixelFormat& format) {
    return format == formats::argb32 && format.alphaMax > 0;
}

// The image's colours are premultiplied with their alpha.
bool mix(const PixelBlock& over, const PixelBlock& under) {
    return libyuv::ARGBBlend(over.row(0), int(over.stride()), under.row(0), int(under.stride()),
                             under.row(0), int(under.stride()), under.width(), under.height()) == 0;
}

}  // namespace

FrameBuffer::~FrameBuffer() {
    FrameBuffer::clear();
}

void FrameBuffer::clear() {
    const Size before = size();
    BitmapBuffer::clear();
    if (before != Size())
        eventSizeChanged.emit({}, format());
}

std::shared_ptr<BitmapBuffer> FrameBuffer::createCompatible() const {
    return std::make_shared<FrameBuffer>(scale(), flags());
}

void FrameBuffer::setView(BitmapBuffer& parent, const Rectangle& part) {
    BitmapBuffer::setView(parent, part);
    eventSizeChanged.emit(size(), format());
}

bool FrameBuffer::Resize(Size size, const PixelFormat& format) {
    const Size before = this->size();
    if (BitmapBuffer::Resize(size, format)) {
        eventSizeChanged.emit(size, format);
        return true;
    }
    // Without memory for the new pixels the old ones are gone, too.
    if (this->size() != before)
        eventSizeChanged.emit(this->size(), this->format());
    return false;
}

FrameBufferWin32::FrameBufferWin32(int scale) : FrameBuffer(scale, AlignedRows) {}

std::unique_ptr<FrameBufferWin32> FrameBufferWin32::create() {
    return std::make_unique<FrameBufferWin32>();
}

std::shared_ptr<BitmapBuffer> FrameBufferWin32::createCompatible() const {
    return std::make_shared<FrameBufferWin32>(scale());
}

void FrameBufferWin32::setView(BitmapBuffer& parent, const Rectangle& part) {
    if (part == parent.rectangle())
        FrameBuffer::setView(parent, part);
}

int FrameBufferWin32::copyScaledTo(BitmapBuffer& target, const Rectangle& from,
                                   const Rectangle& to) const {
    if (!dynamic_cast<FrameBufferWin32*>(&target))
        return FrameBuffer::copyScaledTo(target, from, to);
    const Copy copy = scaledCopy(target, from, to);
    return copy.rows > 0 && stretchBitmap(copy.source, copy.target, copy.picture, smoothing())
               ? to.height
               : 0;
}

int FrameBufferWin32::copyRectTo(BitmapBuffer& target, const Rectangle& from, Point to) const {
    if (!hasAlpha(format()) || !dynamic_cast<FrameBufferWin32*>(&target))
        return FrameBuffer::copyRectTo(target, from, to);
    const Copy copy = unscaledCopy(target, from, to);
    return copy.rows > 0 && blendBitmap(copy.source, copy.target, copy.picture, mix) ? copy.rows
                                                                                     : 0;
}

}  // namespace nspw
