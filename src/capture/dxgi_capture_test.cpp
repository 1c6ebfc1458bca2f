#include "capture/dxgi_capture.h"

#include <gtest/gtest.h>

#include <cstring>

#include "capture/capture_device_win.h"
#include "capture/gdi_capture.h"
#include "capture/testing.h"
#include "config/registry_config_db.h"
#include "host/desktop/test_x_server.h"
#include "host/desktop/testing.h"
#include "host/testing.h"
#include "log/config.h"

namespace {

using host::Rotation;
using host::Texture;

// One colour, and another one in the upper left corner.
std::shared_ptr<Texture> picture(int width, int height, uint32_t colour, uint32_t corner,
                                 int format = Texture::Bgra) {
    auto texture = std::make_shared<Texture>(width, height, format);
    for (size_t i = 0; i < texture->bytes.size(); i += 4)
        std::memcpy(&texture->bytes[i], i ? &colour : &corner, 4);
    return texture;
}

class DxgiCapture : public testing::Test {
protected:
    DxgiCapture() {
        screen.displays = {{.name = "main", .area = {0, 0, 40, 20}, .primary = true},
                           {.name = "right", .area = {40, 0, 20, 40}}};
        duplication->scripted.resize(2);
        main().name = "main";
        main().area = screen.displays[0].area;
        right().name = "right";
        right().area = screen.displays[1].area;
    }

    host::ScriptedDuplication::Output& main() { return duplication->scripted.front(); }
    host::ScriptedDuplication::Output& right() { return duplication->scripted.back(); }

    void start() {
        device = std::make_unique<nspw::CaptureDeviceWin>(
            desktop, options, nullptr, nullptr,
            std::vector<nspw::CaptureMethodMaker>{
                [this](nspw::CaptureDeviceWin& owner) {
                    return std::make_shared<nspw::ScreenCaptureWinDXGI>(owner, duplication);
                },
                [](nspw::CaptureDeviceWin& owner) {
                    return std::make_shared<nspw::ScreenCaptureWinGDI>(owner);
                }});
        device->Start();
    }
    std::string select(const std::string& display) {
        device->SelectDisplay(display);
        return settledMethod();
    }
    std::string settledMethod() {
        nspw::settle(*device);
        return device->currentCaptureMethod()->name();
    }
    void capture() {
        device->currentCaptureMethod()->capture({0, 0, 60, 40}, {}, nullptr, nullptr);
    }
    uint32_t pixel(int x, int y) {
        const auto buffer = device->currentCaptureMethod()->frameBuffer();
        const std::lock_guard lock(buffer->mutex());
        uint32_t colour;
        std::memcpy(&colour, buffer->pixels().row(y) + x * 4, 4);
        return colour;
    }

    host::TestHost machine;
    host::MemoryScreen screen;
    nspw::Desktop desktop;
    nspw::Options options;
    std::shared_ptr<host::ScriptedDuplication> duplication =
        std::make_shared<host::ScriptedDuplication>();
    const tavlo::Capture log{tavlo::Category::NSPW};
    std::unique_ptr<nspw::CaptureDeviceWin> device;
};

TEST_F(DxgiCapture, PutsTheDisplaysTogether) {
    right().rotation = Rotation::By90;
    main().frames.push_back(host::DisplayFrame{picture(40, 20, 1, 2)});
    right().frames.push_back(host::DisplayFrame{picture(40, 20, 3, 4)});
    start();
    ASSERT_EQ(select(nspw::kWholeDesktopName), "DXGI");
    capture();
    EXPECT_EQ(pixel(0, 0), 2);
    EXPECT_EQ(pixel(39, 19), 1);
    EXPECT_EQ(pixel(0, 20), 0);
    EXPECT_EQ(pixel(40, 0), 3);
    EXPECT_EQ(pixel(59, 0), 4);  // the corner has gone to the right
    EXPECT_EQ(pixel(59, 39), 3);
    // Nothing new, and a frame of a display that has been turned since.
    right().frames.push_back(host::DisplayFrame{picture(20, 40, 5, 5)});
    capture();
    EXPECT_EQ(pixel(0, 0), 2);
    EXPECT_EQ(pixel(40, 0), 3);
    EXPECT_EQ(settledMethod(), "DXGI");
}

TEST_F(DxgiCapture, LeavesADisplayThatKeepsFailingToOthers) {
    constexpr host::Failure failure{0x887A0001};
    main().frames = {failure, failure, host::DisplayFrame{picture(40, 20, 1, 2)},
                     failure, failure, failure};
    start();
    ASSERT_EQ(select("main"), "DXGI");
    for (int i = 0; i < 5; ++i) {
        capture();
        ASSERT_EQ(settledMethod(), "DXGI") << i;
    }
    capture();
    EXPECT_EQ(settledMethod(), "GDI");
    EXPECT_TRUE(
        log.contains("DXGI failed to capture frame on main, resetting [887A0001] (lost 0, "
                     "failed 3)"));
    EXPECT_TRUE(log.contains("DXGI skipping display main after repeated capture failures"));
}

TEST_F(DxgiCapture, BearsMoreLossesOfAccess) {
    main().frames.assign(10, host::Failure{host::Duplication::accessLost});
    start();
    select("main");
    for (int i = 0; i < 9; ++i) {
        capture();
        ASSERT_EQ(settledMethod(), "DXGI") << i;
    }
    capture();
    EXPECT_EQ(settledMethod(), "GDI");
}

TEST_F(DxgiCapture, LeavesTheWholeDesktopWhenADisplayIsMissing) {
    right().monitors = 0;
    start();
    EXPECT_EQ(select(nspw::kWholeDesktopName), "GDI");
    EXPECT_TRUE(log.contains("DXGI skipping headless display right"));
    EXPECT_TRUE(log.contains("DXGI mismatch displays[1] physical[2]"));
    EXPECT_EQ(select("main"), "DXGI");
}

TEST_F(DxgiCapture, GivesWayToPrivacy) {
    start();
    ASSERT_EQ(select("main"), "DXGI");
    options.setBool("Server.Privacy.Display", true);
    EXPECT_EQ(settledMethod(), "GDI");
    options.setBool("Server.Privacy.Display", false);
    EXPECT_EQ(settledMethod(), "DXGI");

    // The screen can't be copied meanwhile.
    options.setBool("Server.Privacy.Display", true);
    EXPECT_EQ(settledMethod(), "GDI");
    machine.set({{"fail", {{"screen.grab", 5}}}});
    for (int i = 0; i < 26; ++i)
        capture();
    options.setBool("Server.Privacy.Display", false);
    EXPECT_EQ(settledMethod(), "GDI");
    machine.set({{"fail", nullptr}});
    capture();
    EXPECT_EQ(settledMethod(), "DXGI");
    EXPECT_FALSE(options.getBool("Server.Desktop.Secure"));
}

TEST_F(DxgiCapture, TellsAboutThePointer) {
    std::atomic<int> moves = 0, shapes = 0;
    signals::has_slots slots;
    main().frames = {host::DisplayFrame{picture(40, 20, 1, 1), 5, true},
                     host::DisplayFrame{picture(40, 20, 1, 1), 5, true},
                     host::DisplayFrame{picture(40, 20, 1, 1), 6, false}};
    start();
    device->eventPointerMoved.connect(&slots, [&] { ++moves; });
    device->eventPointerShapeChanged.connect(&slots, [&] { ++shapes; });
    select("main");
    for (int i = 0; i < 3; ++i)
        capture();
    settledMethod();
    EXPECT_EQ(moves, 2);
    EXPECT_EQ(shapes, 1);
}

TEST_F(DxgiCapture, IsOnlyThereWhereItWorks) {
    const auto reason = [&](const std::shared_ptr<host::Duplication>& source) {
        nspw::CaptureDevice owner(desktop, options);
        return host::failureOf([&] { const nspw::ScreenCaptureWinDXGI method(owner, source); });
    };
    EXPECT_EQ(reason(duplication), "");
    EXPECT_EQ(reason(nullptr), "DXGI not supported");
    machine.set({{"virtualGuest", true}});
    EXPECT_EQ(reason(duplication), "DXGI not supported");
    machine.set({{"virtualGuest", false}});
    CRegistryConfigDB(host::Hive::LocalMachine, "Software\\Olvane", CRegistryConfigDB::Writable)
        .setInt("DisableDXGI", 1);
    EXPECT_EQ(reason(duplication), "DXGI disabled");
}

// The parts of one frame that different callers want may come one after the other.
TEST_F(DxgiCapture, OwesWhatNobodyWantedYet) {
    main().frames = {host::DisplayFrame{picture(40, 20, 1, 1)},
                     host::DisplayFrame{.texture = picture(40, 20, 2, 2),
                                        .changed = {{5, 5, 10, 10}, {30, 0, 10, 20}}}};
    start();
    ASSERT_EQ(select("main"), "DXGI");
    capture();
    const auto method = device->currentCaptureMethod();
    method->capture({0, 0, 20, 20}, {}, nullptr, nullptr);
    EXPECT_EQ(pixel(4, 5), 1);
    EXPECT_EQ(pixel(5, 5), 2);
    EXPECT_EQ(pixel(30, 0), 1);
    // Nothing new, but an old debt.
    method->capture({20, 0, 20, 20}, {}, nullptr, nullptr);
    EXPECT_EQ(pixel(30, 0), 2);
}

// A device with all its methods, on a real screen.
class RealFrames : public testing::Test {
protected:
    RealFrames() {
        device.Start();
        select();
    }
    void select() {
        device.SelectDisplay(desktop.primaryDisplayName());
        nspw::settle(device);
    }

    std::string method() const { return device.currentCaptureMethod()->name(); }
    void capture() {
        device.currentCaptureMethod()->capture({0, 0, 640, 480}, {}, nullptr, nullptr);
        nspw::settle(device);
    }
    // Whether the frame buffer holds what a copy of the screen does.
    bool isExact() {
        const auto buffer = device.currentCaptureMethod()->frameBuffer();
        nspw::BitmapBuffer copied(nspw::formats::xrgb32, desktop.displayRect("").size());
        device.TakeSnapshot("", copied);
        const auto frame = buffer->pixels(), expected = copied.pixels();
        if (buffer->size() != copied.size())
            return false;
        for (int y = 0; y < frame.height(); ++y) {
            if (std::memcmp(frame.row(y), expected.row(y), size_t(frame.width()) * 4) != 0)
                return false;
        }
        return true;
    }

    const host::TestHost machine;
    host::TestXServer server{640, 480};
    nspw::Desktop desktop;
    nspw::Options options;
    nspw::CaptureDeviceWin device{desktop, options};
};

TEST_F(RealFrames, FollowAWindowThatMoves) {
    ASSERT_EQ(method(), "DXGI");
    const xcb_window_t window = server.paint({0, 0, 101, 80}, 0x3366CC);
    for (uint32_t i = 0; i < 20; ++i) {
        const uint32_t place[] = {i * 37, i * 23};  // at the end partly outside
        xcb_configure_window(server.connection(), window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y,
                             place);
        server.settle();
        capture();
        ASSERT_TRUE(isExact()) << i;
    }
    for (int i = 0; i < 20; ++i)  // more at once than are copied one by one
        server.paint({i * 30, i * 20, 10, 10}, 0xFFFFFF);
    capture();
    EXPECT_TRUE(isExact());
}

TEST_F(RealFrames, CopyNothingWhileNothingChanges) {
    capture();
    ASSERT_TRUE(isExact());
    device.currentCaptureMethod()->frameBuffer()->pixels().row(0)[0] ^= 1;
    capture();
    EXPECT_FALSE(isExact());
}

TEST_F(RealFrames, TellAboutThePointer) {
    capture();
    std::atomic<int> moves = 0;
    signals::has_slots slots;
    device.eventPointerMoved.connect(&slots, [&] { ++moves; });
    capture();
    EXPECT_EQ(moves, 0);
    host::makePointerSink()->send({5, 5, host::PointerInput::Move, 0});
    capture();
    EXPECT_EQ(moves, 1);
}

TEST_F(RealFrames, ComeAgainAfterAChangeOfTheDisplays) {
    server.shrink(200, 100);
    capture();
    EXPECT_EQ(method(), "DXGI");
    capture();
    EXPECT_EQ(device.currentCaptureMethod()->frameBuffer()->size(), (nspw::Size{200, 100}));
    EXPECT_TRUE(isExact());

    server.end();
    capture();
    EXPECT_NE(method(), "DXGI");
    server.run();
    select();
    EXPECT_EQ(method(), "DXGI");
}

// Last: a broken promise counts for the whole process.
TEST_F(DxgiCapture, TriesFormatsOutBeforeItTrustsThem) {
    main().format = 10;
    main().frames = {host::Failure{host::Error::TimedOut},
                     host::DisplayFrame{picture(40, 20, 1, 2)}};
    right().format = 10;
    right().frames = {host::DisplayFrame{picture(20, 40, 1, 2, 10)}};
    start();
    ASSERT_EQ(select("main"), "DXGI");
    capture();
    EXPECT_EQ(pixel(0, 0), 2);  // the frame that was taken for the trial
    EXPECT_EQ(select("right"), "GDI");
    EXPECT_TRUE(log.contains("DXGI frame in unexpected format 10, disabling DXGI for non-BGRA8"));
    EXPECT_EQ(select("main"), "GDI");
    EXPECT_TRUE(log.contains("DXGI unsupported format 10"));
}

}  // namespace
