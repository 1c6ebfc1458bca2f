/*
 * Breaks a pointer input into single steps and passes them to GNOME where its control is
 * available, else to an X server by the XTEST extension. send() holds the lock while it calls
 * begin(), then move(), press() and turn() for the flags that are set, then end(). Those steps
 * return nothing, so their failures can show only in the result of end(). Parts of wheel notches
 * are carried over to the next input.
 */
#include <xcb/xtest.h>

#include <algorithm>
#include <array>
#include <mutex>

#include "host/desktop/gnome_control.h"
#include "host/desktop/input.h"
#include "host/desktop/screen.h"
#include "host/desktop/x11.h"

namespace host {

namespace {

// Takes each input apart into what desktops know: places in pixels, single buttons, and whole
// notches of a wheel.
class PointerDevice : public PointerSink {
public:
    ErrorCode send(const PointerInput& input) final;

protected:
    enum Button { Left, Right, Middle, Back, Forward };  // as the kernel counts them

private:
    virtual ErrorCode begin() = 0;
    virtual void move(int x, int y, bool isAbsolute) = 0;
    virtual void press(Button button, bool isDown) = 0;
    virtual void turn(bool isHorizontal, int notch) = 0;  // 1: forward or right, -1: the other way
    virtual ErrorCode end() = 0;                          // of all since begin()

    void turnWheel(bool isHorizontal, int way);

    std::mutex m_mutex;
    // Indexed by isHorizontal: what is left of each wheel's turning, from -119 to 119 between
    // inputs.
    std::array<int, 2> m_wheelRests = {};
};

ErrorCode PointerDevice::send(const PointerInput& input) {
    const std::lock_guard lock(m_mutex);
    if (const ErrorCode error = begin())
        return error;

    // The move comes first, so that buttons and wheels in the same input act at the new place.
    if (input.flags & PointerInput::Move) {
        const bool isAbsolute = input.flags & PointerInput::Absolute;
        const Rect desktop = isAbsolute ? desktopArea() : Rect();
        // Rounded up, as the way here has rounded down.
        const auto pixel = [&](int position, int origin, int size) {
            if (!isAbsolute)
                return position;
            // Pixel 960 of 1920 comes as 960 * 65535 / 1920 = 32767, which rounding up makes 960
            // again and rounding down would make 959. Position 65535 gives 1920, hence the limit
            // of 1919. On very wide desktops the product wouldn't fit into 32 bits.
            return origin + std::min(int((int64_t(position) * size + 65534) / 65535), size - 1);
        };
        move(pixel(input.x, desktop.x, desktop.width), pixel(input.y, desktop.y, desktop.height),
             isAbsolute);
    }
    struct Flags {
        uint32_t down, up;
        Button button;
    };
    // Down goes before up, so an input with both flags is a click. For the extra buttons, any data
    // but 2 means Back.
    for (const auto& [down, up, button] : std::to_array<Flags>({
             {PointerInput::LeftDown, PointerInput::LeftUp, Left},
             {PointerInput::MiddleDown, PointerInput::MiddleUp, Middle},
             {PointerInput::RightDown, PointerInput::RightUp, Right},
             {PointerInput::ExtraDown, PointerInput::ExtraUp, input.data == 2 ? Forward : Back},
         })) {
        if (input.flags & down)
            press(button, true);
        if (input.flags & up)
            press(button, false);
    }
    if (input.flags & PointerInput::Wheel)
        turnWheel(false, input.data);
    if (input.flags & PointerInput::HorizontalWheel)
        turnWheel(true, input.data);
    return end();
}

// Touchpads send smaller steps than notches, so the rest is kept.
void PointerDevice::turnWheel(bool isHorizontal, int way) {
    constexpr int notch = 120, most = 100;
    int& rest = m_wheelRests[isHorizontal];
    // With steps of 50, the third makes 150: one notch is turned and 30 stays. The limit bounds
    // the loops below and keeps the sum from overflowing.
    rest += std::clamp(way, -most * notch, most * notch);
    for (; rest >= notch; rest -= notch)
        turn(isHorizontal, 1);
    for (; rest <= -notch; rest += notch)
        turn(isHorizontal, -1);
}

class XPointer : public PointerDevice {
private:
    ErrorCode begin() override {
        if (!m_server.open())
            return Error::BadHandle;
        return m_server.extension(xcb_test_id) ? Error::None : Error::NotFound;
    }
    void move(int x, int y, bool isAbsolute) override {
        fake(XCB_MOTION_NOTIFY, !isAbsolute, x, y);
    }
    void press(Button button, bool isDown) override {
        // In the order of Button. X counts the middle button before the right one, and 4 to 7 are
        // the wheels.
        constexpr uint8_t numbers[] = {1, 3, 2, 8, 9};
        fake(isDown ? XCB_BUTTON_PRESS : XCB_BUTTON_RELEASE, numbers[button]);
    }
    // A wheel is a pair of buttons here.
    void turn(bool isHorizontal, int notch) override {
        const uint8_t forward = isHorizontal ? 7 : 4, back = isHorizontal ? 6 : 5;
        fake(XCB_BUTTON_PRESS, notch > 0 ? forward : back);
        fake(XCB_BUTTON_RELEASE, notch > 0 ? forward : back);
    }
    ErrorCode end() override { return m_server.settle(); }
    void fake(uint8_t type, uint8_t detail, int x = 0, int y = 0) {
        xcb_test_fake_input(m_server.connection(), type, detail, XCB_CURRENT_TIME, m_server.root(),
                            int16_t(x), int16_t(y), 0);
    }

    x11::Server m_server;
};

class GnomePointer : public PointerDevice {
private:
    ErrorCode begin() override { return m_error = Error::None; }
    void move(int x, int y, bool isAbsolute) override {
        note(isAbsolute
                 ? m_control.movePointer(x, y)
                 : m_control.send("NotifyPointerMotionRelative", "dd", double(x), double(y)));
    }
    void press(Button button, bool isDown) override {
        // The kernel's code of the left button. The others follow in the order of Button, so Back
        // is 0x113.
        constexpr int first = 0x110;
        note(m_control.send("NotifyPointerButton", "ib", first + button, int(isDown)));
    }
    void turn(bool isHorizontal, int notch) override {
        // Axis 0 is the vertical one, where GNOME counts downwards as positive, hence the minus.
        note(m_control.send("NotifyPointerAxisDiscrete", "ui", uint32_t(isHorizontal),
                            isHorizontal ? notch : -notch));
    }
    ErrorCode end() override { return m_error; }
    // Keeps the first error. Later steps are still tried, so a failed move doesn't hold back a
    // button's release.
    void note(ErrorCode error) { m_error = m_error ? m_error : error; }

    GnomeControl m_control;
    ErrorCode m_error = Error::None;
};

}  // namespace

std::unique_ptr<PointerSink> makePointerSink() {
    if (GnomeControl::isAvailable())
        return std::make_unique<GnomePointer>();
    return std::make_unique<XPointer>();
}

}  // namespace host
