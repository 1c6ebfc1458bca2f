#include "host/desktop/screen.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "host/desktop/wayland_screen.h"
#include "host/desktop/x_screen.h"
#include "host/root.h"

namespace host {

namespace {

std::unique_ptr<Screen>& otherScreen() {
    static auto& other = *new std::unique_ptr<Screen>;
    return other;
}

Cursor drawArrow() {
    constexpr std::array<std::string_view, 19> rows = {
        "#           ",  //
        "##          ",  //
        "#.#         ",  //
        "#..#        ",  //
        "#...#       ",  //
        "#....#      ",  //
        "#.....#     ",  //
        "#......#    ",  //
        "#.......#   ",  //
        "#........#  ",  //
        "#.........# ",  //
        "#......#####",  //
        "#...#..#    ",  //
        "#..##..#    ",  //
        "#.#  #..#   ",  //
        "##   #..#   ",  //
        "#     #..#  ",  //
        "      #..#  ",  //
        "       ##   ",  //
    };
    Cursor arrow;
    arrow.picture = {int(rows[0].size()), int(rows.size()), {}};
    for (const std::string_view row : rows) {
        for (const char dot : row)
            arrow.picture.pixels.push_back(dot == '#' ? 0xFF000000 : dot == '.' ? 0xFFFFFFFF : 0);
    }
    return arrow;
}

thread_local std::string desktopOfThread = "Default";

}  // namespace

Rect Rect::intersect(const Rect& other) const {
    const int left = std::max(x, other.x), top = std::max(y, other.y);
    return {left, top, std::min(x + width, other.x + other.width) - left,
            std::min(y + height, other.y + other.height) - top};
}

uint32_t plainColour(uint32_t multiplied) {
    const uint32_t alpha = multiplied >> 24;
    const auto plain = [&](int shift) {
        const uint32_t channel = multiplied >> shift & 0xFF;
        return alpha ? std::min((channel * 255 + alpha / 2) / alpha, 255U) << shift : 0;
    };
    return alpha << 24 | plain(16) | plain(8) | plain(0);
}

Screen& screen() {
    static auto& real =
        *(getenv("WAYLAND_DISPLAY") ? makeWaylandScreen() : makeXScreen()).release();
    return otherScreen() ? *otherScreen() : real;
}

void useScreen(std::unique_ptr<Screen> other) {
    otherScreen() = std::move(other);
}

Rect areaOf(const std::vector<Display>& displays) {
    if (displays.empty())
        return {};
    Rect all = displays.front().area;
    for (const Display& display : displays) {
        const Rect& area = display.area;
        const int right = std::max(all.x + all.width, area.x + area.width);
        const int bottom = std::max(all.y + all.height, area.y + area.height);
        all.x = std::min(all.x, area.x);
        all.y = std::min(all.y, area.y);
        all.width = right - all.x;
        all.height = bottom - all.y;
    }
    return all;
}

Rect desktopArea() {
    return areaOf(screen().displays());
}

const Cursor& arrowCursor() {
    static const auto& arrow = *new Cursor(drawArrow());
    return arrow;
}

Result<std::string> inputDesktop() {
    if (const auto forced = forcedFailure("desktop.open"))
        return Failure{*forced};
    return fact<std::string>("inputDesktop").value_or("Default");
}

std::string threadDesktop() {
    return desktopOfThread;
}

ErrorCode enterDesktop(const std::string& name) {
    if (const auto forced = forcedFailure("desktop.enter"))
        return *forced;
    desktopOfThread = name;
    return Error::None;
}

}  // namespace host
