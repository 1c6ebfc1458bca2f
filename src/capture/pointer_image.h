#pragma once

#include <memory>

#include "capture/pixels/bitmap.h"
#include "host/desktop/screen.h"

namespace nspw {

// The picture of a mouse pointer. Copied to another bitmap it is blended into what is there; copied
// to another pointer image it stays as it is.
class PointerImage : public BitmapBuffer {
public:
    PointerImage();

    void clear() override;
    // The hot spot comes along from another pointer image; other bitmaps have none.
    void assignBitmap(const BitmapBuffer& source) override;
    void setView(BitmapBuffer& parent, const Rectangle& part) override;

    Point hotspot;  // of the pixels, the one that points

protected:
    int copyScaledTo(BitmapBuffer& target, const Rectangle& from,
                     const Rectangle& to) const override;
    int copyRectTo(BitmapBuffer& target, const Rectangle& from, Point to) const override;
};

// A cursor that inverts the screen is black there, with a white outline.
std::shared_ptr<PointerImage> pointerImageOfCursor(const host::Cursor& cursor);

}  // namespace nspw
