#include "capture/gdi_capture.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "config/registry_config_db.h"
#include "host/clock.h"
#include "host/desktop/testing.h"
#include "host/testing.h"
#include "log/config.h"
#include "nls/text.h"

namespace {

using namespace std::chrono_literals;
using nspw::MoveRect;
using nspw::Rectangle;
using testing::ElementsAre;
using testing::IsEmpty;

class GdiCapture : public testing::Test {
protected:
    GdiCapture() {
        screen.displays = {{.name = "main", .area = {0, 0, 200, 100}, .primary = true},
                           {.name = "left", .area = {-200, 0, 200, 100}}};
        screen.painted = {{{-200, 0, 200, 100}, 0x0000FF}, {{0, 0, 200, 100}, 0x00FF00}};
        method.eventReset.connect(&slots, [this] { ++resets; });
    }

    // The upper left pixel of the frame buffer.
    uint32_t pixel(int x = 0, int y = 0) {
        const auto block = method.frameBuffer()->pixels();
        uint32_t colour;
        std::memcpy(&colour, block.row(y) + x * 4, 4);
        return colour & 0xFFFFFF;
    }
    void capture(std::vector<MoveRect>* moves = nullptr) {
        method.capture({0, 0, 200, 100}, {}, moves, nullptr);
    }

    host::TestHost machine;
    host::MemoryScreen screen;
    nspw::Desktop desktop;
    nspw::Options options;
    nspw::CaptureDeviceWin device{desktop, options};
    nspw::ScreenCaptureWinGDI method{device};
    const tavlo::Capture log{tavlo::Category::NSPW};
    int resets = 0;
    signals::has_slots slots;
};

TEST_F(GdiCapture, CopiesAnyDisplay) {
    EXPECT_FALSE(method.open("unheard of"));
    ASSERT_TRUE(method.open(nspw::kWholeDesktopName));
    EXPECT_EQ(method.frameBuffer()->size(), (nspw::Size{400, 100}));
    ASSERT_TRUE(method.open("main"));
    nspw::Region changed;
    method.capture({10, 0, 20, 100}, {}, nullptr, &changed);
    EXPECT_EQ(changed.boundingBox(), Rectangle(10, 0, 20, 100));
    EXPECT_EQ(pixel(9), 0);
    EXPECT_EQ(pixel(10), 0x00FF00);
    EXPECT_EQ(pixel(30), 0);
    method.capture({0, 0, 200, 100}, {5, 5}, nullptr, nullptr);
    EXPECT_EQ(pixel(4, 4), 0x00FF00);
    EXPECT_EQ(pixel(4, 5), 0);

    // As a window does that hangs over the edge.
    method.capture({190, 90, 20, 20}, {}, nullptr, nullptr);
    EXPECT_EQ(pixel(199, 99), 0x00FF00);
    EXPECT_EQ(pixel(189, 99), 0);
    method.capture({100, 50, 200, 100}, {20, 10}, nullptr, nullptr);
    EXPECT_EQ(pixel(109, 54), 0x00FF00);
    EXPECT_EQ(pixel(110, 54), 0);
    method.capture({200, 0, 10, 10}, {}, nullptr, nullptr);
    EXPECT_EQ(log.texts(), std::vector<std::string>());
}

TEST_F(GdiCapture, KeepsPixelsAsTheDisplayDoes) {
    screen.pixelBits = {16, 0xF800, 0x07E0, 0x001F};
    method.open("main");
    capture();
    EXPECT_EQ(method.frameBuffer()->format(), nspw::formats::rgb565);
    EXPECT_EQ(pixel(), 0xE007E0);  // two of them

    screen.pixelBits = {32, 0x3FF00000, 0xFFC00, 0x3FF};
    method.open("main");
    capture();
    EXPECT_EQ(pixel(), 0x0FFC00);
}

TEST_F(GdiCapture, SaysWhyTheScreenCantBeCopied) {
    const auto reasonOf = [this](int step) {
        screen.probe = {step, 8};
        return host::failureOf([this] { method.open("main"); });
    };
    EXPECT_EQ(reasonOf(0), "");
    EXPECT_EQ(reasonOf(2), "Out of resources (2:8)");
    EXPECT_EQ(reasonOf(4), "BitBlt not supported");
    EXPECT_EQ(reasonOf(5), "GetDIBits not supported");
    EXPECT_EQ(reasonOf(6), "Display is less than 256 colors");
}

TEST_F(GdiCapture, RaisesANoticeAfterManyFailures) {
    method.open("main");
    machine.set({{"fail", {{"screen.grab", 5}}}});
    for (int i = 0; i < 25; ++i)
        capture();
    EXPECT_FALSE(options.getBool("Server.Desktop.Secure"));
    EXPECT_EQ(options.getString("Server.Desktop.Secure.Title"), "");
    capture();
    EXPECT_TRUE(options.getBool("Server.Desktop.Secure"));
    EXPECT_EQ(unpack_ex_tr(options.getString("Server.Desktop.Secure.Title")),
              "Unable to grab the remote screen image.");
    EXPECT_THAT(unpack_ex_tr(options.getString("Server.Desktop.Secure.Text")),
                testing::StartsWith("The user context may have changed"));
    EXPECT_EQ(resets, 0);

    machine.set({{"fail", nullptr}});
    capture();
    EXPECT_FALSE(options.getBool("Server.Desktop.Secure"));
    EXPECT_EQ(resets, 1);
    capture();
    EXPECT_EQ(resets, 1);
}

TEST_F(GdiCapture, NoticesWindowsThatAreDragged) {
    std::vector<MoveRect> moves;
    const auto moveTo = [&](host::Rect area) {
        screen.windows = {{.id = 7, .area = area}};
        capture(&moves);
        return moves;
    };
    screen.foregroundWindow = 7;
    EXPECT_THAT(moveTo({10, 10, 50, 40}), IsEmpty());
    EXPECT_THAT(moveTo({15, 12, 50, 40}), ElementsAre(MoveRect{{15, 12, 50, 40}, {10, 10}}));
    EXPECT_THAT(moveTo({15, 12, 50, 40}), IsEmpty());
    EXPECT_THAT(moveTo({20, 12, 60, 40}), IsEmpty());  // made larger, too
    screen.windows.clear();
    capture(&moves);
    EXPECT_THAT(moveTo({25, 12, 60, 40}), IsEmpty());
}

TEST_F(GdiCapture, LowersTheAccelerationOnceWhenItIsSlow) {
    CRegistryConfigDB machineKey(host::Hive::LocalMachine, "", CRegistryConfigDB::Writable);
    machineKey.setValue("\\Device\\Video0", "\\Registry\\Machine\\System\\Card",
                        "HARDWARE\\DEVICEMAP\\VIDEO");
    const auto level = [&] { return machineKey.getInt("Acceleration.Level", 0, "System\\Card"); };
    method.open("main");
    capture();
    screen.onGrab = [] { host::shiftClocks(0ms, 300ms); };
    capture();
    EXPECT_EQ(level(), 0);
    screen.onGrab = [] { host::shiftClocks(0ms, 751ms); };
    capture();
    EXPECT_EQ(level(), 5);
    nspw::ScreenCaptureWinGDI(device).snapshot({0, 0, 200, 100}, *method.frameBuffer());
    EXPECT_EQ(level(), 5);
}

TEST_F(GdiCapture, WatchesThePointerWhileItIsOpen) {
    std::atomic<int> shapes = 0, positions = 0;
    device.eventPointerShapeChanged.connect(&slots, [&] { ++shapes; });
    device.eventPointerMoved.connect(&slots, [&] { ++positions; });
    screen.cursor = {{.id = 5}};
    method.open("main");
    const auto check = [&] {
        host::shiftClocks(0ms, 700ms);
        device.context().getQueue().postDelayed([] {}, 0);
        static_cast<ev::RunnableContext&>(device.context()).processEvents();
    };
    screen.pointer = {3, 0};
    check();
    EXPECT_EQ(shapes, 1);
    EXPECT_EQ(positions, 0);
    screen.pointer = {3, 3};
    check();
    EXPECT_EQ(shapes, 1);
    EXPECT_EQ(positions, 1);
    method.close();
    screen.pointer = {50, 50};
    check();
    EXPECT_EQ(positions, 1);
}

}  // namespace
