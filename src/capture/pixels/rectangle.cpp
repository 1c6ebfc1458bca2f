#include "capture/pixels/rectangle.h"

#include <algorithm>

namespace nspw {

Rectangle Rectangle::intersect(const Rectangle& other) const {
    const int left = std::max(x, other.x);
    const int top = std::max(y, other.y);
    const int right = std::min(x + width, other.x + other.width);
    const int bottom = std::min(y + height, other.y + other.height);
    if (right <= left || bottom <= top)
        return {};
    return {int16_t(left), int16_t(top), uint16_t(right - left), uint16_t(bottom - top)};
}

}  // namespace nspw
