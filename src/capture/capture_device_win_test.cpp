#include "capture/capture_device_win.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

#include "capture/testing.h"
#include "host/clock.h"
#include "host/desktop/testing.h"
#include "host/testing.h"
#include "log/config.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

class FrameMethod : public nspw::ScreenCaptureMethod {
public:
    using ScreenCaptureMethod::ScreenCaptureMethod;

    bool open(const std::string&) override { return true; }
    std::optional<GpuFrame> AcquireGPUResidentFrame() override {
        return GpuFrame{texture, device, rotation, mutex, std::unique_lock(*mutex)};
    }

    std::shared_ptr<host::Texture> texture =
        std::make_shared<host::Texture>(4, 2, host::Texture::Bgra);
    std::shared_ptr<host::GraphicsDevice> device = std::make_shared<nspw::QuickDevice>();
    host::Rotation rotation = host::Rotation::None;
    std::shared_ptr<std::recursive_mutex> mutex = std::make_shared<std::recursive_mutex>();
};

class CaptureDeviceWin : public testing::Test {
protected:
    CaptureDeviceWin() {
        screen.displays = {{.name = "main", .area = {0, 0, 4, 2}, .primary = true}};
        options.setBool("Private.Server.GPU.Enabled", true);
    }

    const host::TestHost machine;
    host::MemoryScreen screen;
    nspw::Desktop desktop;
    nspw::Options options;
    const tavlo::Capture log{tavlo::Category::NSPW};
    std::shared_ptr<FrameMethod> method;
    nspw::CaptureDeviceWin device{
        desktop,
        options,
        nullptr,
        nullptr,
        {[](nspw::CaptureDeviceWin&) -> std::shared_ptr<nspw::ScreenCaptureMethod> {
             throw std::runtime_error("not on this machine");
         },
         [this](nspw::CaptureDeviceWin& owner) {
             return method = std::make_shared<FrameMethod>(owner);
         }}};
};

TEST_F(CaptureDeviceWin, GoesThroughAnimatedCursors) {
    EXPECT_THAT(log.texts(), ElementsAre("not on this machine"));
    const auto nextIds = [this](int count) {
        std::vector<uint64_t> ids;
        for (int i = 0; i < count; ++i)
            ids.push_back(device.currentCursor()->id);
        return ids;
    };
    screen.cursor = {{.id = 1}, {.id = 2}, {.id = 3}, {.id = 4}};
    EXPECT_THAT(nextIds(6), ElementsAre(1, 2, 3, 4, 1, 2));
    screen.cursor = {{.id = 9}};
    EXPECT_THAT(nextIds(2), ElementsAre(9, 9));
}

TEST_F(CaptureDeviceWin, MakesThePictureOfACursorOnce) {
    screen.cursor = {{.id = 1, .picture = {1, 1, {0xFFFFFFFF}}}};
    const auto image = device.pointerImage();
    EXPECT_EQ(image->size(), (nspw::Size{1, 1}));
    EXPECT_EQ(device.pointerImage(), image);
    screen.cursor.clear();
    EXPECT_EQ(device.pointerImage()->size(), (nspw::Size{12, 19}));  // the arrow
}

TEST_F(CaptureDeviceWin, HandsOutFramesOfTheAdapter) {
    std::shared_ptr<nspw::VideoFrame> first, next;
    EXPECT_EQ(device.grabVideoFrame(first), 0);  // nothing is captured yet
    device.Start();
    device.SelectDisplay("main");
    nspw::settle(device);

    EXPECT_EQ(device.grabVideoFrame(first, [] { return true; }), 0);
    EXPECT_EQ(device.grabVideoFrame(first), 1);
    EXPECT_EQ(first->size(), (nspw::Size{4, 2}));
    EXPECT_TRUE(first->isGpuResident());
    host::shiftClocks(0ms, -1min);  // soon enough also where this took long
    EXPECT_EQ(device.grabVideoFrame(next), 1);
    host::shiftClocks(0ms, 2min);
    method->rotation = host::Rotation::By90;
    EXPECT_EQ(device.grabVideoFrame(next), 2);
    EXPECT_EQ(next->size(), (nspw::Size{2, 4}));
    host::shiftClocks(0ms, 40ms);
    method->texture = nullptr;
    EXPECT_EQ(device.grabVideoFrame(first), 2);
    EXPECT_EQ(first, next);

    options.setBool("Private.Server.GPU.Enabled", false);
    EXPECT_EQ(device.grabVideoFrame(next), 0);
}

TEST_F(CaptureDeviceWin, LeavesASlowAdapterAlone) {
    device.Start();
    device.SelectDisplay("main");
    nspw::settle(device);
    std::shared_ptr<nspw::VideoFrame> frame;
    method->device = std::make_shared<host::GraphicsDevice>();
    EXPECT_EQ(device.grabVideoFrame(frame), 0);
    EXPECT_FALSE(log.contains("calibration"));  // which takes seconds

    class Slow : public host::GraphicsDevice {
        bool isProcessor() const override { return false; }
        void run(int, const std::function<void(int)>&) override { host::shiftClocks(0ms, 1s); }
    };
    method->device = std::make_shared<Slow>();
    EXPECT_EQ(device.grabVideoFrame(frame), 0);
    EXPECT_TRUE(log.contains("GPU path disabled"));
    const size_t lines = log.texts().size();
    EXPECT_EQ(device.grabVideoFrame(frame), 0);
    EXPECT_EQ(log.texts().size(), lines);  // not measured again
}

TEST_F(CaptureDeviceWin, ServesInputWhileItRuns) {
    host::RecordedKeyboard keyboard;
    keyboard.toggled = {20};
    host::RecordedPointer mouse(screen);
    nspw::KeyboardServerWin32 keys(keyboard);
    nspw::PointerServerWin32 pointer(options, "stuck", mouse);
    std::atomic<int> blocks = 0;
    signals::has_slots slots;
    desktop.eventSoundData.connect(&slots, [&] { ++blocks; });
    {
        nspw::CaptureDeviceWin serving(desktop, options, &keys, &pointer, {});
        serving.Start();
        serving.context().getQueue().waitForFlush();
        keys.eventKey.emit(nullptr, 'a', 0, true);
        pointer.eventPointer.emit(1, 1, host::PointerInput::Move, 0);
        serving.context().getQueue().waitForFlush();
        host::waitUntil(host::Wait{10s}, [&](auto) {
            std::this_thread::sleep_for(5ms);
            return blocks > 0;
        });
    }
    EXPECT_GT(blocks, 0);
    EXPECT_FALSE(keyboard.toggled.contains(20));
    EXPECT_THAT(keyboard.sent, testing::Contains(testing::Field(&host::KeyInput::key, 'A')));
    EXPECT_FALSE(mouse.sent.empty());
    keys.eventKey.emit(nullptr, 'b', 0, true);
    EXPECT_THAT(keyboard.down, testing::IsEmpty());
}

}  // namespace
