#pragma once

#include <cstdint>
#include <memory>

#include "capture/pixels/buffer.h"
#include "capture/pixels/pixel_block.h"
#include "capture/pixels/pixel_format.h"
#include "capture/pixels/rectangle.h"
#include "capture/pixels/region.h"
#include "capture/pixels/scaler.h"

namespace nspw {

// A picture: rows of packed pixels, or planes of YUV.
//
//     BitmapBuffer small(formats::rgb565, {60, 45});
//     screen.blit(small, screen.rectangle(), small.rectangle());
//
// Sizes and rectangles are logical. At a scale of 150 a bitmap stores 3 pixels for each 2 of them.
//
// Every operation locks what it uses, so a picture can be drawn on one thread while another copies
// it. Bitmaps may share their pixels (assignBitmap, setView); these live as long as anyone uses
// them.
class BitmapBuffer {
public:
    enum Flag : unsigned {
        AlignedRows = 1,  // to 4 bytes
        BottomUp = 2,     // the last row comes first in memory; not so for planes
    };

    explicit BitmapBuffer(int scale = 100, unsigned flags = 0);
    BitmapBuffer(const PixelFormat& format, Size size, int scale = 100, unsigned flags = 0);
    virtual ~BitmapBuffer() = default;
    BitmapBuffer(const BitmapBuffer&) = delete;
    BitmapBuffer& operator=(const BitmapBuffer&) = delete;

    // Gives the bitmap new pixels, all black. False when there is nothing to change, or when they
    // would be too many. A view becomes that much of its parent, from the upper left corner on.
    virtual bool Resize(Size size, const PixelFormat& format);
    bool setSize(Size size) { return Resize(size, format()); }
    bool setPixelFormat(const PixelFormat& format) { return Resize(size(), format); }
    // From now on Resize() keeps the format.
    void lockFormat();

    virtual void clear();
    // An empty one of the same class, scale and way to store rows.
    virtual std::shared_ptr<BitmapBuffer> createCompatible() const;

    // Uses the source's pixels, which both see from then on.
    virtual void assignBitmap(const BitmapBuffer& source);
    // Uses the bytes as packed pixels. A stride of 0 stands for rows that follow each other. With
    // fewer bytes than that takes the bitmap is empty.
    void assignBuffer(const Buffer& bytes, const PixelFormat& format, Size size,
                      uint32_t stride = 0);
    // Shows a part of the parent, which must outlive the view. Planes have no views.
    virtual void setView(BitmapBuffer& parent, const Rectangle& part);

    Size size() const;
    Rectangle rectangle() const { return {{}, size()}; }
    PixelFormat format() const;
    int scale() const;
    unsigned flags() const;
    uint32_t byteLength() const;

    // Whether frame buffers scale with or without mixing pixels.
    bool smoothing() const;
    void setSmoothing(bool smoothing);

    // Copies tell how many rows they copied, or just that they did; 0: nothing. What lies outside
    // either bitmap is left out.
    int blit(BitmapBuffer& target, const Rectangle& from, const Rectangle& to) const;
    int blitUnscaled(BitmapBuffer& target, const Rectangle& from, Point to) const;
    // Copies packed pixels in this bitmap's format that fill a rectangle of that size.
    int writeBuffer(const Buffer& bytes, Size size, Point to);

    // These make pixels black and tell how many rows.
    int clearRegion(const Region& region);
    int clearRectangle(const Rectangle& rectangle);

    // All its bytes.
    bool fill(uint8_t byte);

    // For drawing: hold the mutex for as long as you use the block.
    PixelBlock pixels() const;
    std::recursive_mutex& mutex() const { return m_bytes.mutex(); }

protected:
    // The pixels that a copy concerns in both bitmaps.
    struct Copy {
        PixelBlock source;
        PixelBlock target;
        ScaledPicture picture;
        int rows = 0;  // logical ones of the source; 0: there is nothing to copy
    };
    Copy unscaledCopy(BitmapBuffer& target, const Rectangle& from, Point to) const;
    Copy scaledCopy(BitmapBuffer& target, const Rectangle& from, const Rectangle& to) const;

    // What blit() and blitUnscaled() do, with both bitmaps locked.
    virtual int copyScaledTo(BitmapBuffer& target, const Rectangle& from,
                             const Rectangle& to) const;
    virtual int copyRectTo(BitmapBuffer& target, const Rectangle& from, Point to) const;

private:
    // A rectangle whose numbers may exceed 16 bits.
    struct Area;

    Area toPixels(const Area& logical) const;
    // For copies from planes to planes, where a sample of chroma isn't cut in two.
    Area toWholeSamples(const Area& logical) const;
    Area allPixels() const;
    PixelBlock blockOf(const Area& pixels) const;
    bool isTopDown() const { return m_topDown || m_format.isPlanar(); }
    Copy copyOf(BitmapBuffer& target, const Area& from, const Area& to) const;

    Buffer m_bytes;
    PixelFormat m_format;
    Size m_size;
    int m_scale;
    uint32_t m_stride = 0;
    uint32_t m_alignment;
    bool m_topDown;
    bool m_formatLocked = false;
    bool m_smoothing = true;
    BitmapBuffer* m_parent = nullptr;  // of a view
};

}  // namespace nspw
