#pragma once

#include <memory>
#include <vector>

#include "capture/pixels/rectangle.h"

struct _XRegion;

namespace nspw {

// A set of pixels, such as those that have changed on a display.
//
// Coordinates have 16 bits. What lies beyond them is cut off.
class Region {
public:
    Region();
    Region(const Rectangle& rectangle);
    Region(const Region& other);
    Region& operator=(const Region& other);
    ~Region();

    void unite(const Region& other);
    void subtract(const Region& other);
    void intersect(const Region& other);
    void translate(Point distance);
    void clear();

    bool isEmpty() const;
    Rectangle boundingBox() const;

    // From top to bottom in bands of one height, each from left to right. They don't overlap.
    std::vector<Rectangle> rectangles() const;

private:
    struct Destroyer {
        void operator()(_XRegion* region) const;
    };

    std::unique_ptr<_XRegion, Destroyer> m_region;
};

}  // namespace nspw
