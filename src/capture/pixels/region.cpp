/*
 * Does set arithmetic on pixels with Xlib's regions, which are kept as lists of boxes. Each object
 * owns one such region and changes it in place, so most calls name it both as an operand and as
 * the result. Rectangles and shifts are first cut to what 16 bits can hold. What comes out is read
 * either as one bounding box or box by box from Xlib's own structure.
 */
#include "capture/pixels/region.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
// After the two that it needs. Its boxes can't be read in another way.
#include <X11/Xregion.h>

#include <algorithm>
#include <limits>
#include <new>

namespace nspw {
namespace {

constexpr int lowest = std::numeric_limits<int16_t>::min();
constexpr int highest = std::numeric_limits<int16_t>::max();

::Region create() {
    const ::Region region = XCreateRegion();
    if (!region)
        throw std::bad_alloc();
    return region;
}

// Xlib lets an edge that is too large turn negative.
XRectangle withinCoordinates(int left, int top, int right, int bottom) {
    // Sizes are counted from the edge already cut: x = 30000 with a width of 65535 ends at 95535,
    // which is cut to 32767 and leaves 2767. If the end comes before the start, the size is 0
    // instead of a huge unsigned number.
    left = std::max(left, lowest);
    top = std::max(top, lowest);
    return {short(left), short(top), uint16_t(std::max(0, std::min(right, highest) - left)),
            uint16_t(std::max(0, std::min(bottom, highest) - top))};
}

}  // namespace

void Region::Destroyer::operator()(_XRegion* region) const {
    XDestroyRegion(region);
}

Region::Region() : m_region(create()) {}

Region::Region(const Rectangle& rectangle) : Region() {
    XRectangle box = withinCoordinates(rectangle.x, rectangle.y, rectangle.x + rectangle.width,
                                       rectangle.y + rectangle.height);
    XUnionRectWithRegion(&box, m_region.get(), m_region.get());
}

Region::Region(const Region& other) : Region() {
    unite(other);
}

Region& Region::operator=(const Region& other) {
    // The copy is complete before the old region goes, so a region can be assigned to itself, and
    // one that can't be copied for lack of memory leaves this one as it was.
    m_region = std::move(Region(other).m_region);
    return *this;
}

Region::~Region() = default;

void Region::unite(const Region& other) {
    XUnionRegion(m_region.get(), other.m_region.get(), m_region.get());
}

void Region::subtract(const Region& other) {
    XSubtractRegion(m_region.get(), other.m_region.get(), m_region.get());
}

void Region::intersect(const Region& other) {
    if (this != &other)  // Xlib would write beyond its memory
        XIntersectRegion(m_region.get(), other.m_region.get(), m_region.get());
}

void Region::translate(Point distance) {
    // Pixels that would leave the coordinates are dropped before the shift, as afterwards they
    // would have wrapped around. For a shift by -32768 only x from 0 on stays, so a box from -3 to
    // 2764 loses three columns.
    XRectangle staying = withinCoordinates(lowest - distance.x, lowest - distance.y,
                                           highest - distance.x, highest - distance.y);
    const std::unique_ptr<_XRegion, Destroyer> stays(create());
    XUnionRectWithRegion(&staying, stays.get(), stays.get());
    XIntersectRegion(m_region.get(), stays.get(), m_region.get());
    XOffsetRegion(m_region.get(), distance.x, distance.y);
}

void Region::clear() {
    m_region.reset(create());
}

bool Region::isEmpty() const {
    return XEmptyRegion(m_region.get());
}

Rectangle Region::boundingBox() const {
    if (isEmpty())
        return {};  // Xlib's has a place
    XRectangle box;
    XClipBox(m_region.get(), &box);
    return {box.x, box.y, box.width, box.height};
}

std::vector<Rectangle> Region::rectangles() const {
    std::vector<Rectangle> rectangles;
    // x2 and y2 lie just past the box, so the differences are its size. They can reach 65535, too
    // much for a short.
    std::for_each_n(m_region->rects, m_region->numRects, [&](const BOX& box) {
        rectangles.emplace_back(box.x1, box.y1, uint16_t(box.x2 - box.x1),
                                uint16_t(box.y2 - box.y1));
    });
    return rectangles;
}

}  // namespace nspw
