#include "capture/pointer_server.h"

#include <gtest/gtest.h>

#include "host/desktop/test_x_server.h"
#include "host/desktop/testing.h"
#include "host/testing.h"
#include "runtime/testing.h"

namespace {

using Input = host::PointerInput;
constexpr uint32_t moveTo = Input::Move | Input::Absolute;

class PointerServer : public testing::Test {
protected:
    PointerServer() {
        screen.displays = {{.name = "main", .area = {0, 0, 1920, 1080}, .primary = true}};
        machine.set({{"elevated", false}});
        server.attach(&context);
    }
    void send(int x, int y, uint32_t flags, uint32_t wheel = 0) {
        server.eventPointer.emit(x, y, flags, wheel);
        context.settle();
    }

    host::TestHost machine;
    host::MemoryScreen screen;
    host::RecordedPointer pointer{screen};
    host::RecordedKeyboard keyboard;
    nspw::Options options;
    TestContext context;
    nspw::PointerServerWin32 server{options, "stuck", pointer, &keyboard};
};

TEST_F(PointerServer, MovesToAnyPlaceOnTheDesktop) {
    const auto placeOf = [&](int x, int y) {
        pointer.sent.clear();
        send(x, y, moveTo);
        return std::pair(pointer.sent.at(0).x, pointer.sent.at(0).y);
    };
    EXPECT_EQ(placeOf(100, 200), std::pair(3413, 12136));
    EXPECT_EQ(screen.pointer, std::pair(100, 200));
    EXPECT_EQ(placeOf(INT_MAX, INT_MIN), std::pair(65535, 0));
    screen.displays.push_back({.name = "left", .area = {-1920, 0, 1920, 1080}});
    EXPECT_EQ(placeOf(0, 0), std::pair(32767, 0));

    screen.displays.clear();
    pointer.sent.clear();
    send(5, 5, moveTo);
    EXPECT_TRUE(pointer.sent.empty());
}

TEST_F(PointerServer, TriesAgainWhileThePointerIsHeld) {
    pointer.isStuck = true;
    send(100, 200, moveTo);
    EXPECT_EQ(pointer.sent.size(), 25);
    EXPECT_TRUE(options.getBool("stuck"));
    send(100, 200, moveTo | server.sendOnce);
    send(0, 0, moveTo | Input::Wheel, 120);
    EXPECT_EQ(pointer.sent.size(), 27);
    EXPECT_EQ(pointer.sent[25].flags, moveTo | Input::WholeDesktop);
    send(1, 1, moveTo);  // it is there already
    EXPECT_EQ(pointer.sent.size(), 28);
    EXPECT_FALSE(options.getBool("stuck"));
}

TEST_F(PointerServer, KeepsShiftHeldThroughAClick) {
    send(0, 0, Input::LeftUp);
    EXPECT_TRUE(keyboard.sent.empty());
    keyboard.down = {160};
    send(0, 0, Input::LeftUp);
    ASSERT_EQ(keyboard.sent.size(), 1);
    EXPECT_EQ(keyboard.sent[0], (host::KeyInput{.key = 16, .scanCode = 80, .down = true}));
}

TEST_F(PointerServer, RestsWhenDetached) {
    server.attach(nullptr);
    send(0, 0, moveTo);
    EXPECT_TRUE(pointer.sent.empty());
}

TEST(RealPointer, PressesTheButtonBelowIt) {
    const host::TestHost machine;
    host::TestXServer x(1920, 1080);
    x.paint({0, 0, 1920, 1080}, 0);
    const xcb_window_t button = x.paint({100, 200, 1, 1}, 0xFFFFFF);
    const auto pointer = host::makePointerSink();
    nspw::Options options;
    TestContext context;
    nspw::PointerServerWin32 server(options, "stuck", *pointer);
    server.attach(&context);
    server.eventPointer.emit(100, 200, moveTo, 0);
    server.eventPointer.emit(100, 200, Input::LeftDown, 0);
    const auto click = x.waitForClick();
    ASSERT_TRUE(click);
    EXPECT_EQ(click->event, button);
    EXPECT_EQ(click->root_x, 100);
    EXPECT_EQ(click->root_y, 200);
    context.settle();
    const auto buttons = [&] {
        return x.server()
            .reply<xcb_query_pointer_reply_t>(xcb_query_pointer(x.connection(), click->root))
            ->mask;
    };
    EXPECT_EQ(buttons(), XCB_BUTTON_MASK_1);
    server.attach(nullptr);
    EXPECT_EQ(buttons(), 0);
}

TEST(RealPointer, LeavesNoShiftDown) {
    const host::TestHost machine;
    const host::TestXServer x(100, 100);
    const auto pointer = host::makePointerSink();
    const auto keyboard = host::makeKeyboard();
    nspw::Options options;
    TestContext context;
    nspw::PointerServerWin32 server(options, "stuck", *pointer, keyboard.get());
    server.attach(&context);
    for (const uint8_t shift : {160, 161}) {
        keyboard->send({.key = shift, .down = true});
        server.eventPointer.emit(5, 5, Input::LeftDown, 0);
        server.eventPointer.emit(5, 5, Input::LeftUp, 0);
        context.settle();
        EXPECT_TRUE(keyboard->isDown(shift));
        keyboard->send({.key = shift});
        EXPECT_FALSE(keyboard->isDown(16)) << int(shift);
    }
}

}  // namespace
