#pragma once

#include "capture/pixels/region.h"

// Places of a display on a bitmap that shows it at another size, and back. A ratio is in
// thousandths: 2000 for a bitmap of half the width.
namespace nspw {

enum class Towards { Bitmap, Display };

int scaleRatio(const Rectangle& display, const Rectangle& bitmap);

// With `roundOut` at least all of it, else at most.
Rectangle scaleRect(int ratio, const Rectangle& rect, Towards target, bool roundOut);

// Makes the rectangle larger, within the bounds, until it scales without a rest, and gives what
// that is at the other size.
Rectangle alignScaledRect(int ratio, Rectangle& rect, const Rectangle& bounds, Towards target);

// Aligns the parts when there are bounds, else rounds them.
Region scaleRegion(int ratio, const Region& region, const Rectangle& bounds, Towards target,
                   bool roundOut);

}  // namespace nspw
