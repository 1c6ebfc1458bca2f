#pragma once

#include <cstdint>
#include <string>

#include "capture/options.h"
#include "host/desktop/input.h"
#include "runtime/context.h"

namespace nspw {

// Moves and clicks the pointer for a remote viewer, while it is attached to a thread.
class PointerServerWin32 {
public:
    // The option that `stuckKey` names is true while the pointer doesn't follow.
    PointerServerWin32(Options& options, std::string stuckKey, host::PointerSink& pointer,
                       host::Keyboard* keyboard = nullptr);

    // Events run on the context's thread. Null: nowhere any more. Lets go of the buttons.
    void attach(ev::ContextInterface* context);

    // The viewer need not tell whether the pointer must really move.
    static constexpr uint32_t sendOnce = 0x1000000;

    // Place on the desktop in pixels, host::PointerInput::Flags, and the way of the wheel. Without
    // Absolute among the flags the place counts as a distance.
    signals::signal<int, int, uint32_t, uint32_t> eventPointer;

private:
    void inject(int x, int y, uint32_t flags, uint32_t wheel);
    bool moveUntilThere(const host::PointerInput& input, int x, int y);
    void repeatShift();

    Option<bool> m_isStuck;
    host::PointerSink& m_pointer;
    host::Keyboard* const m_keyboard;
    uint32_t m_held = 0;  // buttons: the flags that release them
    signals::has_slots m_slots;
};

}  // namespace nspw
