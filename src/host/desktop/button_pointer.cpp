#include "host/desktop/button_pointer.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "host/desktop/screen.h"

namespace host {

// Touchpads send smaller steps than notches, so the rest is kept.
void ButtonPointer::turn(Wheel& wheel, int way) {
    constexpr int notch = 120, most = 100;
    wheel.rest += std::clamp(way, -most * notch, most * notch);
    for (; std::abs(wheel.rest) >= notch; wheel.rest -= wheel.rest > 0 ? notch : -notch) {
        const uint8_t button = wheel.rest > 0 ? wheel.forward : wheel.back;
        press(button, true);
        press(button, false);
    }
}

ErrorCode ButtonPointer::send(const PointerInput& input) {
    const std::lock_guard lock(m_mutex);
    if (const ErrorCode error = begin())
        return error;

    if (input.flags & PointerInput::Move) {
        const bool isAbsolute = input.flags & PointerInput::Absolute;
        const Rect desktop = isAbsolute ? desktopArea() : Rect();
        // Rounded up, as the way here has rounded down.
        const auto pixel = [&](int position, int origin, int size) {
            if (!isAbsolute)
                return position;
            return origin + std::min(int((int64_t(position) * size + 65534) / 65535), size - 1);
        };
        move(pixel(input.x, desktop.x, desktop.width), pixel(input.y, desktop.y, desktop.height),
             isAbsolute);
    }
    const uint8_t extra = input.data == 2 ? 9 : 8;
    struct Button {
        uint32_t flag;
        uint8_t number;
        bool isDown;
    };
    for (const Button& button : std::array<Button, 8>{{
             {PointerInput::LeftDown, 1, true},
             {PointerInput::LeftUp, 1, false},
             {PointerInput::MiddleDown, 2, true},
             {PointerInput::MiddleUp, 2, false},
             {PointerInput::RightDown, 3, true},
             {PointerInput::RightUp, 3, false},
             {PointerInput::ExtraDown, extra, true},
             {PointerInput::ExtraUp, extra, false},
         }}) {
        if (input.flags & button.flag)
            press(button.number, button.isDown);
    }
    if (input.flags & PointerInput::Wheel)
        turn(m_wheel, input.data);
    if (input.flags & PointerInput::HorizontalWheel)
        turn(m_horizontalWheel, input.data);
    return end();
}

}  // namespace host
