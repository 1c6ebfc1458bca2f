#include "capture/event_watcher.h"

#include <gtest/gtest.h>

#include "capture/testing.h"
#include "host/desktop/testing.h"
#include "host/testing.h"
#include "runtime/testing.h"

namespace {

class EventWatcher : public testing::Test {
protected:
    EventWatcher() {
        screen.displays = {{.name = "main", .area = {0, 0, 100, 100}, .primary = true},
                           {.name = "other", .area = {100, 0, 100, 100}}};
        screen.appVisibility = std::make_shared<host::ScriptedAppVisibility>();
    }

    std::string restricted() {
        context.settle();
        return options.getString("Server.Annotations.Restricted");
    }

    host::TestHost machine;
    host::MemoryScreen screen;
    TestContext context;
    nspw::Desktop desktop{&context};
    nspw::Options options;
    nspw::CaptureDevice device{desktop, options};
};

TEST_F(EventWatcher, ResetsTheDeviceWhenDisplaysChange) {
    std::atomic<int> resets = 0;
    signals::has_slots slots;
    device.eventReset.connect(&slots, [&] { ++resets; });
    {
        const nspw::CaptureEventWatcher watcher(device);
        context.settle();
        screen.displaysChanged.call();
        context.settle();
        EXPECT_EQ(resets, 1);
        EXPECT_EQ(restricted(), "");  // nothing covers displays on this system
    }
    screen.displaysChanged.call();
    context.settle();
    EXPECT_EQ(resets, 1);
}

TEST_F(EventWatcher, TellsWhenTheCapturedDisplayIsCovered) {
    machine.set({{"osType", "0x14140101"}});
    device.Start();
    device.SelectDisplay("main");
    nspw::settle(device);
    const nspw::CaptureEventWatcher watcher(device);
    EXPECT_EQ(restricted(), "0");
    screen.appVisibility->showApp("other", true);
    EXPECT_EQ(restricted(), "0");
    screen.appVisibility->showApp("main", true);
    EXPECT_EQ(restricted(), "1");
    screen.appVisibility->showLauncher(true);
    screen.appVisibility->showApp("main", false);
    EXPECT_EQ(restricted(), "1");
    screen.appVisibility->showLauncher(false);
    EXPECT_EQ(restricted(), "0");
}

TEST_F(EventWatcher, MayEndWhileItWorks) {
    machine.set({{"osType", "0x14140101"}});
    std::jthread events([this](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            screen.displaysChanged.call();
            screen.appVisibility->showLauncher(true);
        }
    });
    for (int i = 0; i < 100; ++i)
        const nspw::CaptureEventWatcher watcher(device);
}

}  // namespace
