#include "capture/scaling.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "capture/desktop.h"

namespace nspw {

namespace {

// Coordinates end at 16 bits anyway.
int limited(double number) {
    return int(std::clamp(number, -1e6, 1e6));
}

}  // namespace

int scaleRatio(const Rectangle& display, const Rectangle& bitmap) {
    if (display.isEmpty() || bitmap.isEmpty())
        return 1000;
    return display.width * 1000 / bitmap.width;
}

Rectangle scaleRect(int ratio, const Rectangle& rect, Towards target, bool roundOut) {
    if (target == Towards::Bitmap && ratio <= 0)
        return {};
    const double factor = target == Towards::Bitmap ? 1000.0 / ratio : ratio / 1000.0;
    const auto origin = [&](int n) {
        return limited(roundOut ? std::floor(n * factor) : n * factor);
    };
    const auto size = [&](int n) {
        return limited(roundOut ? std::ceil(n * factor) + 1 : n * factor);
    };
    return toRectangle({origin(rect.x), origin(rect.y), size(rect.width), size(rect.height)});
}

Rectangle alignScaledRect(int ratio, Rectangle& rect, const Rectangle& bounds, Towards target) {
    const int64_t numerator = target == Towards::Bitmap ? 1000 : ratio;
    const int64_t denominator = target == Towards::Bitmap ? ratio : 1000;
    if (denominator == 0)
        return rect;
    const auto hasRest = [&](int n) { return n * numerator % denominator != 0; };
    const auto align = [&](int16_t& origin, uint16_t& size, int firstOrigin, int largestSize) {
        while (hasRest(origin) && origin < firstOrigin && size < largestSize &&
               origin > INT16_MIN) {
            ++size;
            --origin;
        }
        while (hasRest(size) && size < largestSize)
            ++size;
    };
    align(rect.x, rect.width, bounds.x, bounds.width);
    align(rect.y, rect.height, bounds.y, bounds.height);
    const auto scaled = [&](int n) { return limited(double(n * numerator / denominator)); };
    return toRectangle({scaled(rect.x), scaled(rect.y), scaled(rect.width), scaled(rect.height)});
}

Region scaleRegion(int ratio, const Region& region, const Rectangle& bounds, Towards target,
                   bool roundOut) {
    Region scaled;
    for (Rectangle& part : region.rectangles()) {
        scaled.unite(bounds.isEmpty() ? scaleRect(ratio, part, target, roundOut)
                                      : alignScaledRect(ratio, part, bounds, target));
    }
    return scaled;
}

}  // namespace nspw
