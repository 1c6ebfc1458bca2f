#include <xcb/xtest.h>

#include <cstdlib>

#include "host/desktop/button_pointer.h"
#include "host/desktop/gnome_control.h"
#include "host/desktop/x11.h"

namespace host {

namespace {

class XPointer : public ButtonPointer {
private:
    ErrorCode begin() override {
        if (!m_server.open())
            return Error::BadHandle;
        return m_server.extension(xcb_test_id) ? Error::None : Error::NotFound;
    }
    void move(int x, int y, bool isAbsolute) override {
        fake(XCB_MOTION_NOTIFY, !isAbsolute, x, y);
    }
    void press(uint8_t button, bool isDown) override {
        fake(isDown ? XCB_BUTTON_PRESS : XCB_BUTTON_RELEASE, button);
    }
    // An answer to anything means that the server has seen all of it.
    ErrorCode end() override {
        ErrorCode error;
        m_server.reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus(m_server.connection()),
                                                    &error);
        return error;
    }
    void fake(uint8_t type, uint8_t detail, int x = 0, int y = 0) {
        xcb_test_fake_input(m_server.connection(), type, detail, XCB_CURRENT_TIME, m_server.root(),
                            int16_t(x), int16_t(y), 0);
    }

    x11::Server m_server;
};

class GnomePointer : public ButtonPointer {
private:
    ErrorCode begin() override { return m_error = Error::None; }
    void move(int x, int y, bool isAbsolute) override {
        note(isAbsolute
                 ? m_control.movePointer(x, y)
                 : m_control.send("NotifyPointerMotionRelative", "dd", double(x), double(y)));
    }
    void press(uint8_t button, bool isDown) override {
        const bool isWheel = button >= wheelUp && button <= wheelRight;
        if (!isWheel) {
            // The kernel's numbers: left, right, middle, and those at the side.
            const int code = 0x110 + (button == 2   ? 2
                                      : button == 3 ? 1
                                      : button < 8  ? 0
                                                    : button - 5);
            note(m_control.send("NotifyPointerButton", "ib", code, int(isDown)));
        } else if (isDown) {
            const uint32_t isHorizontal = button >= wheelLeft;
            const int steps = button == wheelUp || button == wheelLeft ? -1 : 1;
            note(m_control.send("NotifyPointerAxisDiscrete", "ui", isHorizontal, steps));
        }
    }
    ErrorCode end() override { return m_error; }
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
