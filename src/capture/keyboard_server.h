#pragma once

#include <cstdint>
#include <initializer_list>
#include <mutex>
#include <optional>
#include <set>

#include "host/desktop/input.h"
#include "runtime/context.h"
#include "runtime/signals.h"

namespace nspw {

class ViewerConnection;

// Types for a remote viewer, while it is attached to a thread. The viewer sends what his own
// keyboard gives, as X11 key symbols; here other keys may be needed for the same character.
class KeyboardServerWin32 {
public:
    explicit KeyboardServerWin32(host::Keyboard& keyboard) : m_keyboard(keyboard) {}

    // Events run on the context's thread. Null: nowhere any more. Lets go of all keys.
    void attach(ev::ContextInterface* context);

    // So that letters come out as they are sent.
    void turnCapsLockOff();
    void releaseAll();

    enum Flags : uint32_t { hangul = 0x2000000, numLockIsOff = 0x4000000 };

    // Viewer, key symbol, flags, whether it goes down.
    signals::signal<ViewerConnection*, uint32_t, uint32_t, bool> eventKey;
    signals::signal<ViewerConnection*> eventKeyHandled;

private:
    class Modifiers;
    struct Stroke;

    void inject(ViewerConnection* viewer, uint32_t symbol, uint32_t flags, bool down);
    // These say whether anything was typed.
    bool sendFunctionKey(int code, bool down);
    bool typeByKey(const Stroke& stroke, uint32_t character, uint16_t layout, bool down);

    void typeByCode(uint32_t character, bool down);

    std::optional<Stroke> mapCharacter(uint32_t character, uint16_t layout, uint32_t flags);
    bool isAccepted(const Stroke& stroke, uint32_t character, uint16_t layout);
    void sendKey(uint32_t code, bool down);
    void strike(uint32_t code) {
        sendKey(code, true);
        sendKey(code, false);
    }
    bool isAnyDown(std::initializer_list<int> keys);
    bool isHeld(int key) const;  // by this server

    host::Keyboard& m_keyboard;
    mutable std::mutex m_pressedMutex;
    std::set<uint8_t> m_pressed;
    signals::has_slots m_slots;
};

}  // namespace nspw
