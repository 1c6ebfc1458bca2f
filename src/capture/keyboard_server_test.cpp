#include "capture/keyboard_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <thread>

#include "host/desktop/test_x_server.h"
#include "host/desktop/testing.h"
#include "host/testing.h"
#include "log/config.h"
#include "runtime/testing.h"

namespace {

using nspw::KeyboardServerWin32;
using testing::ElementsAre;
using testing::IsEmpty;

class KeyboardServer : public testing::Test {
protected:
    KeyboardServer() { server.attach(&context); }

    // What is typed, as "+65 -65" for a key that goes down and up, characters as "+U1F4".
    std::string type(uint32_t symbol, bool down = true, uint32_t flags = 0) {
        keyboard.sent.clear();
        server.eventKey.emit(nullptr, symbol, flags, down);
        context.settle();
        std::string text;
        for (const host::KeyInput& input : keyboard.sent) {
            char item[16];
            snprintf(item, sizeof item, input.character ? "%cU%X " : "%c%d ",
                     input.down ? '+' : '-', input.character ? input.character : input.key);
            text += item;
        }
        return text.substr(0, text.size() - !text.empty());
    }

    host::TestHost machine;
    host::RecordedKeyboard keyboard;
    TestContext context;
    KeyboardServerWin32 server{keyboard};
};

TEST_F(KeyboardServer, FindsTheKeyOfACharacter) {
    EXPECT_EQ(type('a'), "+65");
    EXPECT_EQ(type('a', false), "-65");
    EXPECT_EQ(type('A'), "+16 +65 -65 -16");  // the viewer holds no Shift here
    EXPECT_EQ(type('A', false), "");
    EXPECT_EQ(type(0x01), "+65 -65");
    EXPECT_EQ(type(0x01, false), "");
    EXPECT_EQ(type(' '), "+32");
    EXPECT_EQ(type(0xFFBD), "+187");  // the keypad's "="
    keyboard.toggled = {20};
    EXPECT_EQ(type('b'), "+20 -20 +66 -66 +20 -20");
    EXPECT_EQ(type('%'), "+16 +20 -20 +53 -53 +20 -20 -16");
}

TEST_F(KeyboardServer, KnowsWhatIsSpecialAboutLayouts) {
    keyboard.language = 0x0410;
    EXPECT_EQ(type('.'), "+190");
    keyboard.language = 0x041F;
    EXPECT_EQ(type('i'), "+222");
    EXPECT_EQ(type(0x1000130), "+16 +222 -222 -16");
    keyboard.language = 0x0412;
    EXPECT_EQ(type('a'), "+65");
}

TEST_F(KeyboardServer, TypesWhatNoKeyHas) {
    EXPECT_EQ(type(0x10020AC), "+U20AC");
    EXPECT_EQ(type(0x101F600), "+UD83D +UDE00");
    EXPECT_EQ(type(0x101F600, false), "-UD83D -UDE00");
    const tavlo::Capture log(tavlo::Category::NSPW);
    EXPECT_EQ(type(0x1110000), "");
    EXPECT_EQ(type(0xFFFE), "");
    EXPECT_THAT(log.texts(), ElementsAre("Can't decode key 1110000", "Can't decode key FFFE"));
}

TEST_F(KeyboardServer, LeavesShortcutsAsTheyAre) {
    EXPECT_EQ(type(0xFFE3), "+17");
    EXPECT_EQ(type('c'), "+67");
    EXPECT_EQ(type('c', false), "-67");
    EXPECT_EQ(type('C'), "+67");
    EXPECT_EQ(type('%'), "+16 +53 -53 -16");
    EXPECT_EQ(type(0xFFFFFF), "-17 -67");
    EXPECT_EQ(type(0xFFFFFF), "");
}

// Viewers hold it as Ctrl and right Alt, with which the character would be a shortcut.
TEST_F(KeyboardServer, LetsGoOfAltGrWhileItTypesACharacter) {
    EXPECT_EQ(type(0xFFE3), "+17");
    EXPECT_EQ(type(0xFFEA), "+165");
    EXPECT_EQ(type(0x10020AC), "-165 -17 +U20AC +17 +165");
    EXPECT_EQ(type(0x10020AC, false), "-U20AC");
    EXPECT_EQ(type('@'), "-165 -17 +16 +50 -50 -16 +17 +165");
}

// Else it would stay down for good.
TEST_F(KeyboardServer, LetsAKeyGoWhateverHasBecomeOfShift) {
    EXPECT_EQ(type(0xFFE1), "+160");
    EXPECT_EQ(type('A'), "+65");
    EXPECT_EQ(type(0xFFE1, false), "-160");
    EXPECT_EQ(type('A', false), "-65");
}

TEST_F(KeyboardServer, RestoresModifiersTheOtherWayRound) {
    keyboard.down = {16, 160};
    EXPECT_EQ(type('a'), "-160 -16 +65 -65 +16 +160");
}

TEST_F(KeyboardServer, TypesDigitsOfTheKeypadWithNumLockOff) {
    EXPECT_EQ(type(0xFFB5), "+101");
    EXPECT_EQ(type(0xFFB5, false), "-101");
    keyboard.toggled = {144};
    EXPECT_EQ(type(0xFFB5), "+144 -144 +101 -101 +144 -144");
    EXPECT_EQ(type(0xFFB5, true, KeyboardServerWin32::numLockIsOff), "+101");
    EXPECT_EQ(type(0xFF7F), "");
}

// There Ctrl with right Alt would be taken for a shortcut.
TEST_F(KeyboardServer, TakesControlBackOnALockedDesktop) {
    EXPECT_EQ(type(0xFFE3), "+17");
    EXPECT_EQ(type(0xFFEA), "+165");
    EXPECT_EQ(type(0xFFEA, false), "-165");
    machine.set({{"sessions", {{{"id", 7}, {"user", "alice"}, {"locked", true}}}}});
    setenv("XDG_SESSION_ID", "7", 1);
    EXPECT_EQ(type(0xFFEA), "-17 +163 +165");
    EXPECT_EQ(type(0xFFE3), "");
    unsetenv("XDG_SESSION_ID");
}

// What a program on a real screen gets.
class RealKeyboard : public testing::Test {
protected:
    RealKeyboard() {
        server.attach(&context);
        xcb_set_input_focus(screen.connection(), XCB_INPUT_FOCUS_PARENT,
                            screen.paint({0, 0, 100, 100}, 0), XCB_CURRENT_TIME);
        screen.settle();
    }

    void send(uint32_t symbol, bool down) {
        server.eventKey.emit(nullptr, symbol, 0, down);
        context.settle();
    }
    // The symbol that arrives, and the modifiers that are held.
    std::pair<uint32_t, int> next() {
        const auto key = screen.waitForKey();
        if (!key)
            return {};
        // Not by the server's reply(), which drops other events.
        const host::x11::Owned<xcb_get_keyboard_mapping_reply_t> map(xcb_get_keyboard_mapping_reply(
            screen.connection(), xcb_get_keyboard_mapping(screen.connection(), key->detail, 1),
            nullptr));
        const xcb_keysym_t* const symbols = xcb_get_keyboard_mapping_keysyms(map.get());
        const bool isShifted = key->state & XCB_MOD_MASK_SHIFT && symbols[1];
        return {symbols[isShifted], key->state & ~XCB_MOD_MASK_SHIFT};
    }
    std::pair<uint32_t, int> type(uint32_t symbol) {
        send(symbol, true);
        const auto typed = next();
        send(symbol, false);
        return typed;
    }

    const host::TestHost machine;
    host::TestXServer screen{100, 100};
    const std::unique_ptr<host::Keyboard> keyboard = host::makeKeyboard();
    TestContext context;
    KeyboardServerWin32 server{*keyboard};
};

TEST_F(RealKeyboard, TypesAnything) {
    for (const uint32_t symbol :
         std::initializer_list<uint32_t>{'a', '5', ' ', '/', 0xE9, 0x10020AC, 0x101F600, 0xFF0D,
                                         0xFF50, 0xFFB7, 0xFFD5, 0xFFFF})
        EXPECT_EQ(type(symbol), std::pair(symbol, 0)) << std::hex << symbol;
    for (const uint32_t symbol : std::initializer_list<uint32_t>{'A', '%', '?'}) {
        send(symbol, true);
        EXPECT_EQ(next().first, 0xFFE1);
        EXPECT_EQ(next(), std::pair(symbol, 0)) << symbol;
        send(symbol, false);
    }
}

TEST_F(RealKeyboard, TypesShortcuts) {
    send(0xFFE3, true);
    EXPECT_EQ(next().first, 0xFFE3);
    EXPECT_TRUE(keyboard->isDown(17));
    EXPECT_EQ(type('c'), std::pair(uint32_t('c'), int(XCB_MOD_MASK_CONTROL)));
    server.releaseAll();
    EXPECT_FALSE(keyboard->isDown(17));
    EXPECT_EQ(type('c'), std::pair(uint32_t('c'), 0));
}

TEST_F(RealKeyboard, TypesWhatTheLayoutLacksWithAnyModifiers) {
    for (const uint32_t modifier : {0xFFE3, 0xFFEA}) {
        send(modifier, true);
        EXPECT_EQ(next().first, modifier);
    }
    keyboard->send({.key = 20, .down = true});
    keyboard->send({.key = 20, .down = false});
    EXPECT_EQ(next().first, 0xFFE5);
    send(0xE9, true);
    std::pair<uint32_t, int> typed;
    while ((typed = next()).first && typed.first != 0xE9) {
    }
    EXPECT_EQ(typed, std::pair(0xE9U, 0));
    send(0xE9, false);
    EXPECT_TRUE(keyboard->isToggled(20));
    EXPECT_TRUE(keyboard->isDown(17));
}

// A program that is busy meanwhile still finds what each key meant.
TEST_F(RealKeyboard, LetsALentKeyKeepItsMeaningForAWhile) {
    constexpr char16_t first = 0x430, last = 0x450;  // more than there are such keys
    const std::jthread typist([this] {
        for (char16_t character = first; character < last; ++character)
            keyboard->send({.character = character, .down = true});
    });
    for (char16_t character = first; character < last; ++character) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_EQ(next().first, 0x1000000U | character);
    }
}

TEST_F(RealKeyboard, GivesLentKeysBack) {
    constexpr char16_t first = 0x430, last = 0x43A;
    {
        const auto other = host::makeKeyboard();
        for (char16_t character = first; character < last; ++character)
            other->send({.character = character, .down = true});
    }
    for (char16_t character = first; character < last; ++character)
        EXPECT_EQ(keyboard->keyOf(character, 0), -1);
}

// What stays down repeats for ever.
TEST_F(RealKeyboard, LeavesNothingDown) {
    const auto held = [this] {
        const host::x11::Owned<xcb_query_keymap_reply_t> map(xcb_query_keymap_reply(
            screen.connection(), xcb_query_keymap(screen.connection()), nullptr));
        return std::ranges::count_if(map->keys, std::identity());
    };
    for (const uint32_t modifier : {0xFFE1, 0xFFE3}) {
        send(modifier, true);
        EXPECT_EQ(next().first, modifier);
        EXPECT_EQ(type(0xC9).first, 0xC9);
        EXPECT_EQ(held(), 1) << modifier;
        send(modifier, false);
    }
    // Its viewer goes.
    send(0xFFE3, true);
    send('c', true);
    send(0x10020AC, true);
    server.attach(nullptr);
    EXPECT_EQ(held(), 0);
}

TEST_F(RealKeyboard, TurnsCapsLockOff) {
    keyboard->send({.key = 20, .down = true});
    keyboard->send({.key = 20, .down = false});
    EXPECT_TRUE(keyboard->isToggled(20));
    server.turnCapsLockOff();
    EXPECT_FALSE(keyboard->isToggled(20));
}

TEST_F(KeyboardServer, TurnsCapsLockOff) {
    keyboard.toggled = {20};
    server.turnCapsLockOff();
    EXPECT_THAT(keyboard.toggled, IsEmpty());
    EXPECT_THAT(keyboard.down, IsEmpty());
}

}  // namespace
