#include "capture/keyboard_server.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "log/log.h"
#include "platform/environment.h"
#include "runtime/thread.h"

namespace nspw {

namespace {

using host::Keyboard;

// What sendKey() takes besides a virtual-key code: marks, and a scan code from bit 16 on.
constexpr uint32_t extended = 0x1000;
constexpr uint32_t unicode = 0x8000000;

enum Key : uint32_t {
    shift = 16,
    control = 17,
    alt = 18,
    capsLock = 20,
    leftWindows = 91,
    rightWindows = 92,
    numLock = 144,
    leftShift = 160,
    rightShift = 161,
    leftControl = 162,
    rightControl = 163,
    leftAlt = 164,
    rightAlt = 165,
};

// Key symbols of keys that have no character, in rows that go up together.
struct KeyRow {
    uint32_t first, last;
    uint32_t code;
};
constexpr std::array keyTable = std::to_array<KeyRow>({
    {0xFE03, 0xFE03, rightAlt | extended},
    {0xFF08, 0xFF09, 8},  // backspace, tab
    {0xFF0D, 0xFF0D, 13},
    {0xFF13, 0xFF13, 19},   // pause
    {0xFF14, 0xFF14, 145},  // scroll lock
    {0xFF1B, 0xFF1B, 27},
    {0xFF50, 0xFF54, 36 | extended},  // home, arrows
    {0xFF55, 0xFF57, 33 | extended},  // page up, page down, end
    {0xFF61, 0xFF61, 44 | extended},  // print screen
    {0xFF63, 0xFF63, 45 | extended},  // insert
    {0xFF67, 0xFF67, 93 | extended},  // menu
    {0xFF8D, 0xFF8D, 13 | extended},  // the keypad from here on
    {0xFF95, 0xFF99, 36},
    {0xFF9A, 0xFF9C, 33},
    {0xFF9D, 0xFF9D, 12},
    {0xFF9E, 0xFF9F, 45},
    {0xFFAA, 0xFFAE, 106},
    {0xFFAF, 0xFFAF, 111 | extended},
    {0xFFB0, 0xFFB9, 96},
    {0xFFBE, 0xFFD5, 112},  // F1 to F24
    {0xFFE1, 0xFFE2, leftShift},
    {0xFFE3, 0xFFE3, control},
    {0xFFE4, 0xFFE4, rightControl | extended},
    {0xFFE9, 0xFFE9, alt},
    {0xFFEA, 0xFFEA, rightAlt | extended},
    {0xFFEB, 0xFFEC, leftWindows | extended},
    {0xFFFF, 0xFFFF, 46 | extended},  // delete
});

bool isLetterOrDigit(uint32_t character) {
    const uint32_t lower = character | 0x20;
    return (lower >= 'a' && lower <= 'z') || (character >= '0' && character <= '9');
}

uint32_t functionKeyOf(uint32_t symbol) {
    for (const KeyRow& row : keyTable) {
        if (symbol >= row.first && symbol <= row.last)
            return row.code + symbol - row.first;
    }
    return 0;
}

}  // namespace

// How to type a character.
struct KeyboardServerWin32::Stroke {
    uint8_t key;
    int modifiers = 0;        // of Keyboard::Modifier
    bool mustCheck = false;   // whether the key really has that character
    bool isToggling = false;  // between two alphabets, so that what is held now decides about Shift

    // From what a keyboard answers, where -1 is no key.
    static std::optional<Stroke> of(int keyAndModifiers) {
        if (keyAndModifiers == -1)
            return std::nullopt;
        return Stroke{uint8_t(keyAndModifiers), keyAndModifiers >> 8};
    }
};

// Changes which modifiers are held, and in its destructor puts all back, the last one first.
class KeyboardServerWin32::Modifiers {
public:
    explicit Modifiers(KeyboardServerWin32& server) : m_server(server) {}
    ~Modifiers() {
        if (m_wasCapsLockOn)
            m_server.strike(capsLock | extended);
        for (auto change = m_changed.rbegin(); change != m_changed.rend(); ++change)
            m_server.sendKey(change->first, !change->second);
    }
    Modifiers(const Modifiers&) = delete;
    Modifiers& operator=(const Modifiers&) = delete;

    void press(uint32_t code) { change(code, true); }
    void release(std::initializer_list<uint32_t> codes) {
        for (const uint32_t code : codes)
            change(code, false);
    }
    // What it makes of a key depends on the layout: "Ö" of "ö", nothing of ":", and no Shift brings
    // "ß" back.
    void turnCapsLockOff() {
        m_wasCapsLockOn = m_server.m_keyboard.isToggled(capsLock);
        if (m_wasCapsLockOn)
            m_server.strike(capsLock | extended);
    }

private:
    void change(uint32_t code, bool down) {
        if (m_server.m_keyboard.isDown(code & 0xFF) == down)
            return;
        m_server.sendKey(code, down);
        m_changed.emplace_back(code, down);
    }

    KeyboardServerWin32& m_server;
    std::vector<std::pair<uint32_t, bool>> m_changed;
    bool m_wasCapsLockOn = false;
};

void KeyboardServerWin32::attach(ev::ContextInterface* context) {
    m_slots.disconnect_all();
    releaseAll();
    if (context)
        eventKey.connect(
            &m_slots,
            [this](ViewerConnection* viewer, uint32_t symbol, uint32_t flags, bool down) {
                inject(viewer, symbol, flags, down);
            },
            context->getCallDelegator());
}

void KeyboardServerWin32::turnCapsLockOff() {
    constexpr int attempts = 5;
    for (int i = 0; i < attempts && m_keyboard.isToggled(capsLock); ++i) {
        if (i > 0 && !interruptibleSleep(std::chrono::milliseconds(100)))
            break;
        strike(capsLock | extended);
    }
    releaseAll();
}

void KeyboardServerWin32::releaseAll() {
    std::set<uint8_t> pressed;
    {
        const std::lock_guard lock(m_pressedMutex);
        pressed = m_pressed;
    }
    for (const uint8_t key : pressed)
        sendKey(key, false);
}

bool KeyboardServerWin32::isHeld(int key) const {
    const std::lock_guard lock(m_pressedMutex);
    return m_pressed.contains(uint8_t(key));
}

void KeyboardServerWin32::sendKey(uint32_t code, bool down) {
    if (code & unicode) {
        m_keyboard.send({.character = char16_t(code), .down = down});
        return;
    }
    const uint8_t key = uint8_t(code);
    {
        const std::lock_guard lock(m_pressedMutex);
        if (down)
            m_pressed.insert(key);
        else
            m_pressed.erase(key);
    }
    m_keyboard.send({.key = key,
                     .scanCode = uint8_t(code >> 16),
                     .extended = bool(code & extended),
                     .down = down});
}

bool KeyboardServerWin32::isAnyDown(std::initializer_list<int> keys) {
    return std::ranges::any_of(keys, [this](int key) { return m_keyboard.isDown(key); });
}

void KeyboardServerWin32::inject(ViewerConnection* viewer, uint32_t symbol, uint32_t flags,
                                 bool down) {
    constexpr uint32_t unicodeSymbol = 0x1000000, everyKey = 0xFFFFFF, keypadEqual = 0xFFBD;
    constexpr uint32_t numLockSymbol = 0xFF7F, capsLockSymbol = 0xFFE5;
    if (symbol == keypadEqual)
        symbol = '=';
    if (symbol == everyKey)
        releaseAll();
    if (symbol == everyKey || symbol == numLockSymbol || symbol == capsLockSymbol)
        return;

    const uint32_t character = symbol & ~unicodeSymbol;
    const uint16_t layout = m_keyboard.layout();
    if (character > 0 && character < ' ') {
        const int letter = m_keyboard.keyOf(char16_t(character + 64), layout);
        if (down && letter != -1)
            strike(uint8_t(letter));
        return;
    }

    const bool isText = symbol & unicodeSymbol || (symbol > ' ' && symbol <= 0xFF);
    const uint32_t functionKey = isText ? 0 : functionKeyOf(symbol);
    const bool isKeypadDigit = symbol >= 0xFFB0 && symbol <= 0xFFB9;
    if (isKeypadDigit && down &&
        m_keyboard.isToggled(numLock) != bool(flags & Flags::numLockIsOff)) {
        strike(numLock | extended);
        strike(functionKey);
        strike(numLock | extended);
        return;
    }

    bool isTyped = true;
    if (functionKey) {
        isTyped = sendFunctionKey(int(functionKey), down);
    } else {
        std::optional<Stroke> stroke = mapCharacter(character, layout, flags);
        if (!stroke && !isText && character <= 0xFFFF)
            stroke = Stroke::of(m_keyboard.keyOf(char16_t(character), 0));
        if (stroke && isAccepted(*stroke, character, layout)) {
            isTyped = typeByKey(*stroke, character, layout, down);
        } else if (isText && character <= 0x10FFFF) {
            typeByCode(character, down);
        } else if (stroke) {
            sendKey(stroke->key, down);
        } else {
            LOGF(NSPW, WARNING, "Can't decode key %X\n", symbol);
            return;
        }
    }
    if (isTyped && viewer)
        eventKeyHandled.emit(viewer);
}

// The logon screen takes right Alt with Ctrl for a shortcut of its own.
bool KeyboardServerWin32::sendFunctionKey(int code, bool down) {
    const uint8_t key = uint8_t(code);
    const bool isAltAfterControl = key == rightAlt && (isHeld(control) || isHeld(rightControl));
    const bool isControlAfterAlt = key == control && isHeld(rightAlt);
    if ((isAltAfterControl || isControlAfterAlt) &&
        (CEnvironmentUser::IsLoginScreenActive() || CEnvironmentUser::IsWindowsSessionLocked())) {
        if (isControlAfterAlt)
            return false;
        sendKey(control, false);
        sendKey(rightControl | extended, down);
    }
    sendKey(uint32_t(code), down);
    return true;
}

std::optional<KeyboardServerWin32::Stroke> KeyboardServerWin32::mapCharacter(uint32_t character,
                                                                             uint16_t layout,
                                                                             uint32_t flags) {
    constexpr uint16_t italian = 0x0410, korean = 0x0412, turkish = 0x041F;
    constexpr uint8_t period = 190, quote = 222;
    auto stroke =
        Stroke::of(character > 0xFFFF ? -1 : m_keyboard.keyOf(char16_t(character), layout));
    if (!stroke)
        return std::nullopt;
    if (layout == italian && character == '.')
        return Stroke{period};
    if (layout == turkish && character == 'i')
        return Stroke{quote};
    if (layout == turkish && character == 0x130)
        return Stroke{quote, Keyboard::Shift};
    stroke->mustCheck = layout != korean;
    if (layout == korean && flags & Flags::hangul && m_keyboard.isTypingHangul()) {
        stroke->modifiers ^= Keyboard::Shift;
        stroke->isToggling = true;
    }
    return stroke;
}

bool KeyboardServerWin32::isAccepted(const Stroke& stroke, uint32_t character, uint16_t layout) {
    return !stroke.mustCheck ||
           m_keyboard.characterOf(stroke.key, stroke.modifiers, layout) == character;
}

bool KeyboardServerWin32::typeByKey(const Stroke& stroke, uint32_t character, uint16_t layout,
                                    bool down) {
    const uint8_t key = stroke.key;
    const uint32_t code = key | uint32_t(m_keyboard.scanCodeOf(key, layout)) << 16;
    const int needed = stroke.modifiers;
    const int held = (isAnyDown({shift, leftShift, rightShift}) ? Keyboard::Shift : 0) |
                     (isAnyDown({control, leftControl, rightControl}) ? Keyboard::Control : 0) |
                     (isAnyDown({alt, leftAlt, rightAlt}) ? Keyboard::Alt : 0);

    const bool isAltGr = held & Keyboard::Control && m_keyboard.isDown(rightAlt);
    const bool isShortcut =
        isLetterOrDigit(character) && !isAltGr &&
        (held & (Keyboard::Control | Keyboard::Alt) || isAnyDown({leftWindows, rightWindows}));
    // A key that is held goes up, whatever has become of the modifiers since.
    if (isShortcut || (needed == held && !m_keyboard.isToggled(capsLock)) ||
        (!down && isHeld(key))) {
        sendKey(code, down);
        return true;
    }
    if (!down)
        return false;

    Modifiers modifiers(*this);
    if (needed & Keyboard::Alt)
        modifiers.press(needed & Keyboard::Control ? rightAlt | extended : uint32_t(alt));
    else
        modifiers.release({rightAlt | extended, leftAlt, alt});
    if (needed & Keyboard::Control)
        modifiers.press(control);
    else if (!isHeld(control) || isAltGr)
        modifiers.release({rightControl | extended, leftControl, control});

    bool needsShift = needed & Keyboard::Shift;
    bool changesShift = true;
    if (stroke.isToggling) {
        changesShift = m_keyboard.characterOf(key, held & Keyboard::Shift, layout) != character;
        needsShift = !needsShift;
    }
    if (changesShift && needsShift)
        modifiers.press(shift);
    else if (changesShift)
        modifiers.release({rightShift | extended, leftShift, shift});
    modifiers.turnCapsLockOff();
    strike(code);
    return true;
}

// Beyond 16 bits a character takes two codes.
void KeyboardServerWin32::typeByCode(uint32_t character, bool down) {
    // On the viewer's keyboard AltGr was a part of the character, and it may count as Ctrl, too.
    Modifiers modifiers(*this);
    if (down && m_keyboard.isDown(rightAlt))
        modifiers.release({rightAlt | extended, rightControl | extended, leftControl, control});
    if (down)
        modifiers.turnCapsLockOff();
    if (character <= 0xFFFF) {
        sendKey(character | unicode, down);
    } else {
        const uint32_t rest = character - 0x10000;
        sendKey((0xD800 | rest >> 10) | unicode, down);
        sendKey((0xDC00 | (rest & 0x3FF)) | unicode, down);
    }
}

}  // namespace nspw
