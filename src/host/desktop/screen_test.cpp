#include "host/desktop/screen.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <xcb/randr.h>
#include <xcb/shape.h>
#include <xcb/xcbext.h>

#include <csignal>
#include <future>

#include "host/clock.h"
#include "host/descriptor.h"
#include "host/desktop/input.h"
#include "host/desktop/row_scaler.h"
#include "host/desktop/test_x_server.h"
#include "host/testing.h"

namespace {

using namespace std::chrono_literals;
using host::Error;
using host::Rect;
using testing::ElementsAre;
using testing::Field;

std::vector<uint32_t> grab(const Rect& from, int width, int height, bool smooth = true) {
    std::vector<uint32_t> pixels(size_t(width * height));
    const host::Pixels to{reinterpret_cast<uint8_t*>(pixels.data()), width, height, width * 4};
    EXPECT_EQ(host::screen().grab(from, to, smooth), Error::None);
    for (uint32_t& pixel : pixels)
        pixel &= 0xFFFFFF;
    return pixels;
}

class OnXServer : public testing::Test {
protected:
    const host::TestHost machine;
    host::TestXServer server{640, 480};
};

TEST_F(OnXServer, TheScreenIsCopiedAtAnySize) {
    ASSERT_EQ(host::screen().displays().size(), 1);
    const host::Display display = host::screen().displays().front();
    EXPECT_EQ(display.name, R"(\\.\DISPLAY1)");
    EXPECT_EQ(display.area, (Rect{0, 0, 640, 480}));
    EXPECT_TRUE(display.primary);
    EXPECT_EQ(host::screen().probe().first, 0);

    server.paint({0, 0, 640, 480}, 0x000000);
    server.paint({0, 0, 320, 240}, 0xFF0000);
    server.paint({320, 240, 320, 240}, 0x0000FF);
    EXPECT_THAT(grab(display.area, 2, 2), ElementsAre(0xFF0000, 0, 0, 0x0000FF));
    EXPECT_THAT(grab(display.area, 1, 1), ElementsAre(0x400040));
    EXPECT_THAT(grab(display.area, 1, 1, false), ElementsAre(0x0000FF));
    EXPECT_THAT(grab({319, 239, 2, 2}, 2, 2), ElementsAre(0xFF0000, 0, 0, 0x0000FF));
    EXPECT_THAT(grab({319, 239, 2, 1}, 4, 2),
                ElementsAre(0xFF0000, 0xFF0000, 0, 0, 0xFF0000, 0xFF0000, 0, 0));

    uint32_t pixel;
    const host::Pixels to{reinterpret_cast<uint8_t*>(&pixel), 1, 1, 4};
    EXPECT_NE(host::screen().grab({600, 0, 100, 10}, to, true), Error::None);
    EXPECT_NE(host::screen().grab({0, 0, 0, 10}, to, true), Error::None);
}

TEST_F(OnXServer, WindowsAreFoundFromTheTop) {
    const xcb_window_t below = server.paint({10, 10, 100, 100}, 0xFFFFFF);
    const xcb_window_t above = server.paint({20, 30, 40, 50}, 0xFFFFFF);
    xcb_connection_t* const x = server.connection();
    // A title that was cut inside a character.
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, above, server.server().atom("_NET_WM_NAME"),
                        server.server().atom("UTF8_STRING"), 8, 6, "Caf\xC3\xA9\xC3");
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, above, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 8, 12,
                        "cafe\0Coffee");
    // An old program's.
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, below, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, 8,
                        "Caf\xE9 bar");
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, above, XCB_ATOM_WM_TRANSIENT_FOR, XCB_ATOM_WINDOW,
                        32, 1, &below);
    // The second of these icons claims more than there is.
    const std::vector<uint32_t> icons = {2, 1, 0xFF112233, 0x80445566, 900, 900, 7};
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, above, server.server().atom("_NET_WM_ICON"),
                        XCB_ATOM_CARDINAL, 32, uint32_t(icons.size()), icons.data());
    const std::vector<xcb_rectangle_t> shape = {{0, 0, 40, 10}, {10, 10, 5, 5}};
    xcb_shape_rectangles(x, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, 0, above, 0, 0,
                         uint32_t(shape.size()), shape.data());
    xcb_set_input_focus(x, XCB_INPUT_FOCUS_PARENT, above, XCB_CURRENT_TIME);
    server.settle();

    const auto windows = host::screen().windows();
    ASSERT_THAT(windows,
                ElementsAre(Field(&host::Window::id, above), Field(&host::Window::id, below)));
    EXPECT_EQ(windows[0].title, "Café");
    EXPECT_EQ(windows[0].className, "Coffee");
    EXPECT_EQ(windows[1].title, "Café bar");
    EXPECT_EQ(windows[0].owner, below);
    EXPECT_EQ(windows[0].area, (Rect{20, 30, 40, 50}));
    EXPECT_THAT(windows[0].shape, ElementsAre(Rect{20, 30, 40, 10}, Rect{30, 40, 5, 5}));
    EXPECT_THAT(windows[1].shape, testing::IsEmpty());
    EXPECT_TRUE(windows[0].visible);
    EXPECT_EQ(host::screen().foregroundWindow(), above);
    EXPECT_THAT(host::screen().icon(above).pixels, ElementsAre(0xFF112233, 0x80445566));
}

TEST_F(OnXServer, ThePointerMovesAndClicks) {
    server.paint({0, 0, 640, 480}, 0);
    const xcb_window_t button = server.paint({90, 190, 20, 20}, 0xFFFFFF);
    const auto pointer = host::makePointerSink();
    using Input = host::PointerInput;
    // Positions arrive rounded down.
    EXPECT_EQ(pointer->send({100 * 65535 / 640, 200 * 65535 / 480,
                             Input::Move | Input::Absolute | Input::LeftDown, 0}),
              Error::None);
    const auto click = server.waitForClick();
    ASSERT_TRUE(click);
    EXPECT_EQ(click->event, button);
    EXPECT_EQ(click->detail, 1);
    EXPECT_EQ(*host::screen().pointer(), std::pair(100, 200));

    EXPECT_EQ(pointer->send({0, 0, Input::LeftUp | Input::Wheel, -240}), Error::None);
    EXPECT_EQ(server.waitForClick()->detail, 5);
    EXPECT_EQ(server.waitForClick()->detail, 5);
    // A touchpad's steps make a notch together.
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(pointer->send({0, 0, Input::Wheel, 30}), Error::None);
    EXPECT_EQ(server.waitForClick()->detail, 4);
}

// Half of the screen each, as for a wide one that shows two desktops.
TEST_F(OnXServer, MonitorsKeepTheirNames) {
    std::atomic<int> changes = 0;
    const auto watch = host::screen().onDisplaysChanged([&] { ++changes; });
    usleep(500'000);  // until it listens
    const auto setMonitor = [&](const char* name, int16_t x, bool isPrimary) {
        struct {
            xcb_randr_set_monitor_request_t header;
            xcb_randr_monitor_info_t monitor;
        } message{};
        message.header.window = server.server().root();
        message.monitor.name = server.server().atom(name);
        message.monitor.primary = isPrimary;
        message.monitor.x = x;
        message.monitor.width = 320;
        message.monitor.height = 480;
        xcb_randr_delete_monitor(server.connection(), server.server().root(), message.monitor.name);
        // The library's own function counts wrongly.
        const xcb_protocol_request_t request{1, &xcb_randr_id, XCB_RANDR_SET_MONITOR, true};
        std::array<iovec, 3> parts{{{}, {}, {&message, sizeof message}}};
        xcb_send_request(server.connection(), 0, &parts[2], &request);
        server.settle();
    };
    const auto rightHalf = [] {
        for (const host::Display& display : host::screen().displays()) {
            if (display.area.x == 320)
                return std::pair(display.name, display.primary);
        }
        return std::pair(std::string(), false);
    };
    setMonitor("left", 0, true);
    setMonitor("right", 320, false);
    const std::string name = rightHalf().first;
    EXPECT_EQ(rightHalf(), std::pair(name, false));
    EXPECT_NE(name, "");
    EXPECT_EQ(host::waitUntil(host::Wait{10s}, [&](auto) { return changes || usleep(10'000); }),
              Error::None);
    setMonitor("left", 0, false);
    setMonitor("right", 320, true);
    EXPECT_EQ(rightHalf(), std::pair(name, true));
}

TEST_F(OnXServer, ChangedDisplaysAreNoticed) {
    std::promise<void> noticed;
    const auto watch = host::screen().onDisplaysChanged([&, isFirst = true]() mutable {
        if (std::exchange(isFirst, false))
            noticed.set_value();
    });
    xcb_connection_t* const x = server.connection();
    // Until the watch listens.
    auto end = noticed.get_future();
    for (uint16_t mm = 100; mm < 400 && end.wait_for(50ms) != std::future_status::ready; ++mm) {
        xcb_randr_set_screen_size(x, server.server().root(), 640, 480, mm, mm);
        server.settle();
    }
    EXPECT_EQ(end.wait_for(0s), std::future_status::ready);
}

TEST_F(OnXServer, ThePointerFindsItsPlaceOnAScreenThatHasShrunk) {
    const auto pointer = host::makePointerSink();
    const host::PointerInput middle{32768, 32768,
                                    host::PointerInput::Move | host::PointerInput::Absolute, 0};
    pointer->send(middle);
    EXPECT_EQ(*host::screen().pointer(), std::pair(321, 241));

    server.shrink(200, 100);
    EXPECT_EQ(host::screen().displays().front().area, (Rect{0, 0, 200, 100}));
    pointer->send(middle);
    EXPECT_EQ(*host::screen().pointer(), std::pair(101, 51));
    EXPECT_THAT(grab({0, 0, 200, 100}, 1, 1), ElementsAre(0));
}

// The library itself would wait for ever.
TEST_F(OnXServer, AFrozenServerCountsAsGone) {
    ASSERT_EQ(host::screen().displays().size(), 1);
    ::kill(server.process(), SIGSTOP);
    const auto start = host::monotonicTime();
    EXPECT_FALSE(host::screen().pointer());
    EXPECT_FALSE(host::screen().pointer());
    EXPECT_EQ(host::screen().displays().size(), 0);
    EXPECT_EQ(host::screen().probe(), std::pair(1, host::ErrorCode(Error::TimedOut)));
    EXPECT_LT(host::monotonicTime() - start, 20s);
    ::kill(server.process(), SIGCONT);
    EXPECT_EQ(host::waitUntil(host::Wait{10s},
                              [](auto) {
                                  usleep(10'000);
                                  return host::screen().displays().size() == 1;
                              }),
              Error::None);
}

// As remote desktops have them, to save bandwidth.
TEST(Screen, MayHaveOtherPixels) {
    const host::TestHost machine;
    struct Case {
        int depth;
        uint32_t painted, expected;
    };
    for (const auto& [depth, painted, expected] :
         {Case{16, 0xF81F, 0xFF00FF}, Case{15, 0x7C10, 0xFF0083}, Case{30, 0x3FF00200, 0xFF007F}}) {
        host::TestXServer server(101, 50, depth);
        server.paint({0, 0, 101, 50}, painted);
        EXPECT_EQ(host::screen().probe().first, 0) << depth;
        EXPECT_THAT(grab({0, 0, 101, 50}, 2, 1), ElementsAre(expected, expected)) << depth;
    }
    const host::TestXServer palette(100, 50, 8);
    EXPECT_EQ(host::screen().probe().first, 5);
    uint32_t pixel;
    const host::Pixels to{reinterpret_cast<uint8_t*>(&pixel), 1, 1, 4};
    EXPECT_NE(host::screen().grab({0, 0, 1, 1}, to, true), Error::None);
}

// Whoever follows the displays hears that they have gone, and of new ones.
TEST(Screen, IsWatchedFromServerToServer) {
    const host::TestHost machine;
    std::atomic<int> calls = 0;
    auto waitForCall = [&, seen = 0]() mutable {
        const auto isCalled = [&](auto) { return calls > seen || usleep(10'000) != 0; };
        const bool isGood = host::waitUntil(host::Wait{20s}, isCalled) == Error::None;
        seen = calls;
        return isGood;
    };
    host::TestXServer server(640, 480);
    const auto watch = host::screen().onDisplaysChanged([&] { ++calls; });
    usleep(500'000);  // until it listens
    server.end();
    EXPECT_TRUE(waitForCall());
    server.run();
    EXPECT_TRUE(waitForCall());
    EXPECT_EQ(host::screen().displays().size(), 1);
}

// Greets whoever comes with such bytes, and has no extensions.
class BrokenXServer {
public:
    explicit BrokenXServer(std::string greeting) : m_greeting(std::move(greeting)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        bind(m_listener.get(), reinterpret_cast<sockaddr*>(&address), size);
        listen(m_listener.get(), 5);
        getsockname(m_listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
        const int display = ntohs(address.sin_port) - 6000;
        setenv("DISPLAY", ("127.0.0.1:" + std::to_string(display)).c_str(), 1);
        m_thread = std::thread([this] { serve(); });
    }
    ~BrokenXServer() {
        shutdown(m_listener.get(), SHUT_RDWR);
        m_thread.join();
        unsetenv("DISPLAY");
    }

private:
    void serve() const {
        for (int client; (client = accept(m_listener.get(), nullptr, nullptr)) >= 0;) {
            const host::Descriptor connection(client);
            char request[1000];
            std::string answer = m_greeting;
            for (char number = 1; read(client, request, sizeof request) > 0; ++number) {
                send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
                answer = std::string{1, 0, number, 0} + std::string(28, '\0');
            }
        }
    }

    const std::string m_greeting;
    const host::Descriptor m_listener{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::thread m_thread;
};

TEST(Screen, BelievesNoServerThatCountsWrongly) {
    const host::TestHost machine;
    const std::string accepted("\1\0\13\0\0\0\10\0", 8);  // and 32 more bytes
    for (const char rest : {'\0', '\1', '\xFF'}) {
        const BrokenXServer server(accepted + std::string(32, rest));
        EXPECT_TRUE(host::screen().displays().empty());
        EXPECT_EQ(host::screen().probe().first, 1);
    }
}

TEST(Screen, WithoutAServerHasNothing) {
    const host::TestHost machine;
    unsetenv("DISPLAY");
    EXPECT_TRUE(host::screen().displays().empty());
    EXPECT_EQ(host::screen().probe().first, 1);
    uint32_t pixel;
    const host::Pixels to{reinterpret_cast<uint8_t*>(&pixel), 1, 1, 4};
    EXPECT_EQ(host::screen().grab({0, 0, 1, 1}, to, true), Error::BadHandle);
    EXPECT_TRUE(host::screen().windows().empty());
    EXPECT_FALSE(host::screen().cursor(0));
}

TEST(InputDesktop, IsEnteredByEachThread) {
    host::TestHost machine;
    EXPECT_EQ(host::threadDesktop(), *host::inputDesktop());
    machine.set({{"inputDesktop", "Winlogon"}});
    EXPECT_EQ(host::enterDesktop(*host::inputDesktop()), Error::None);
    EXPECT_EQ(host::threadDesktop(), "Winlogon");
    std::thread([] { EXPECT_EQ(host::threadDesktop(), "Default"); }).join();
    EXPECT_EQ(host::enterDesktop("Default"), Error::None);
}

// Each source row must end up in exactly one of the target's, whatever the sizes.
TEST(RowScaler, CoversTheWholePicture) {
    for (const int sourceSize : {1, 2, 7, 45, 100, 700}) {
        for (const int targetSize : {1, 2, 3, 45, 99, 101}) {
            std::vector<uint8_t> picture(size_t(targetSize) * size_t(targetSize) * 4, 1);
            const host::Pixels target{picture.data(), targetSize, targetSize, targetSize * 4};
            for (const bool smooth : {false, true}) {
                host::RowScaler scaler(sourceSize, sourceSize, target, smooth);
                const std::vector<uint8_t> row(size_t(sourceSize) * 4, smooth ? 201 : 200);
                for (int y = 0; y < sourceSize; ++y)
                    scaler.add(row.data());
                EXPECT_THAT(picture, testing::Each(smooth ? 201 : 200))
                    << sourceSize << " to " << targetSize;
            }
        }
    }
}

}  // namespace
