#include <xcb/xtest.h>

#include <algorithm>
#include <array>
#include <mutex>

#include "host/desktop/input.h"
#include "host/desktop/screen.h"
#include "host/desktop/x11.h"

namespace host {

namespace {

class XPointer : public PointerSink {
public:
    ErrorCode send(const PointerInput& input) override;

private:
    void fake(uint8_t type, uint8_t detail, int x = 0, int y = 0) {
        xcb_test_fake_input(m_server.connection(), type, detail, XCB_CURRENT_TIME, m_server.root(),
                            int16_t(x), int16_t(y), 0);
    }
    // A wheel is a pair of buttons here, which know only whole notches. Touchpads send smaller
    // steps, so the rest is kept.
    struct Wheel {
        uint8_t forward, back;
        int rest = 0;
    };
    void turn(Wheel& wheel, int way) {
        constexpr int notch = 120, most = 100;
        wheel.rest += std::clamp(way, -most * notch, most * notch);
        for (; std::abs(wheel.rest) >= notch; wheel.rest -= wheel.rest > 0 ? notch : -notch) {
            const uint8_t button = wheel.rest > 0 ? wheel.forward : wheel.back;
            fake(XCB_BUTTON_PRESS, button);
            fake(XCB_BUTTON_RELEASE, button);
        }
    }

    std::mutex m_mutex;
    x11::Server m_server;
    Wheel m_wheel{4, 5};
    Wheel m_horizontalWheel{7, 6};
};

ErrorCode XPointer::send(const PointerInput& input) {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return Error::BadHandle;
    if (!m_server.extension(xcb_test_id))
        return Error::NotFound;

    if (input.flags & PointerInput::Move) {
        const bool isAbsolute = input.flags & PointerInput::Absolute;
        const Rect desktop = isAbsolute ? desktopArea() : Rect();
        // Rounded up, as the way here has rounded down.
        const auto pixel = [&](int position, int origin, int size) {
            if (!isAbsolute)
                return position;
            return origin + std::min(int((int64_t(position) * size + 65534) / 65535), size - 1);
        };
        fake(XCB_MOTION_NOTIFY, !isAbsolute, pixel(input.x, desktop.x, desktop.width),
             pixel(input.y, desktop.y, desktop.height));
    }
    const uint8_t extra = input.data == 2 ? 9 : 8;
    struct Button {
        uint32_t flag;
        uint8_t type, number;
    };
    for (const Button& button : std::array<Button, 8>{{
             {PointerInput::LeftDown, XCB_BUTTON_PRESS, 1},
             {PointerInput::LeftUp, XCB_BUTTON_RELEASE, 1},
             {PointerInput::MiddleDown, XCB_BUTTON_PRESS, 2},
             {PointerInput::MiddleUp, XCB_BUTTON_RELEASE, 2},
             {PointerInput::RightDown, XCB_BUTTON_PRESS, 3},
             {PointerInput::RightUp, XCB_BUTTON_RELEASE, 3},
             {PointerInput::ExtraDown, XCB_BUTTON_PRESS, extra},
             {PointerInput::ExtraUp, XCB_BUTTON_RELEASE, extra},
         }}) {
        if (input.flags & button.flag)
            fake(button.type, button.number);
    }
    if (input.flags & PointerInput::Wheel)
        turn(m_wheel, input.data);
    if (input.flags & PointerInput::HorizontalWheel)
        turn(m_horizontalWheel, input.data);

    // An answer to anything means that the server has seen all of it.
    ErrorCode error;
    m_server.reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus(m_server.connection()), &error);
    return error;
}

}  // namespace

std::unique_ptr<PointerSink> makePointerSink() {
    return std::make_unique<XPointer>();
}

}  // namespace host
