#pragma once

#include <cstdint>

// Places on the desktop and in bitmaps. Displays left of the primary one have a negative x.
namespace nspw {

struct Size {
    uint16_t width = 0;
    uint16_t height = 0;

    bool isEmpty() const { return width == 0 || height == 0; }
    bool operator==(const Size&) const = default;
};

struct Point {
    int16_t x = 0;
    int16_t y = 0;

    bool operator==(const Point&) const = default;
};

struct Rectangle {
    int16_t x = 0;
    int16_t y = 0;
    uint16_t width = 0;
    uint16_t height = 0;

    Rectangle() = default;
    Rectangle(int16_t left, int16_t top, uint16_t w, uint16_t h)
        : x(left), y(top), width(w), height(h) {}
    Rectangle(Point origin, Size size)
        : x(origin.x), y(origin.y), width(size.width), height(size.height) {}

    Point origin() const { return {x, y}; }
    Size size() const { return {width, height}; }
    bool isEmpty() const { return size().isEmpty(); }

    // What both cover, all zero when that is nothing.
    Rectangle intersect(const Rectangle& other) const;

    bool operator==(const Rectangle&) const = default;
};

}  // namespace nspw
