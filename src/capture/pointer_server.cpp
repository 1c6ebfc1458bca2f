#include "capture/pointer_server.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "capture/desktop.h"
#include "platform/environment.h"

namespace nspw {

using host::PointerInput;

PointerServerWin32::PointerServerWin32(Options& options, std::string stuckKey,
                                       host::PointerSink& pointer, host::Keyboard* keyboard)
    : m_isStuck(options, std::move(stuckKey)), m_pointer(pointer), m_keyboard(keyboard) {}

void PointerServerWin32::attach(ev::ContextInterface* context) {
    m_slots.disconnect_all();
    if (m_held)
        m_pointer.send({.flags = std::exchange(m_held, 0)});
    if (context)
        eventPointer.connect(
            &m_slots,
            [this](int x, int y, uint32_t flags, uint32_t wheel) { inject(x, y, flags, wheel); },
            context->getCallDelegator());
}

// The viewer may send any place.
void PointerServerWin32::inject(int x, int y, uint32_t flags, uint32_t wheel) {
    switchToInputDesktop();
    const host::Rect desktop = host::desktopArea();
    if (desktop.width <= 0 || desktop.height <= 0)
        return;
    const auto position = [](int64_t pixel, int64_t origin, int64_t size) {
        return int(std::clamp<int64_t>((pixel - origin) * 65535 / size, 0, 65535));
    };
    const PointerInput input{
        .x = position(x, desktop.x, desktop.width),
        .y = position(y, desktop.y, desktop.height),
        .flags = (flags & ~sendOnce) | PointerInput::WholeDesktop,
        .data = int(wheel),
    };
    if (flags & sendOnce || wheel || CEnvironment::IsElevated())
        m_pointer.send(input);
    else
        m_isStuck.set(!moveUntilThere(input, x, y));

    constexpr uint32_t releases =
        PointerInput::LeftUp | PointerInput::RightUp | PointerInput::MiddleUp;
    m_held = (m_held | (flags << 1 & releases)) & ~flags;
    if (flags & PointerInput::LeftUp && m_keyboard)
        repeatShift();
}

// Some programs hold the pointer for a moment.
bool PointerServerWin32::moveUntilThere(const PointerInput& input, int x, int y) {
    constexpr int attempts = 25;
    constexpr double near = 2;
    const auto before = host::screen().pointer();
    for (int i = 0; i < attempts; ++i) {
        m_pointer.send(input);
        const auto now = host::screen().pointer();
        if (!before || !now || *now != *before ||
            std::hypot(double(x) - before->first, double(y) - before->second) <= near)
            return true;
    }
    return false;
}

// A click lets programs forget that the key is held.
void PointerServerWin32::repeatShift() {
    constexpr uint8_t shift = 16, leftShift = 160, rightShift = 161;
    for (const uint8_t held : {rightShift, leftShift}) {
        if (m_keyboard->isDown(held)) {
            const uint8_t scanCode = m_keyboard->scanCodeOf(held, m_keyboard->layout());
            m_keyboard->send({.key = shift, .scanCode = scanCode, .down = true});
            return;
        }
    }
}

}  // namespace nspw
