#include "host/desktop/settings.h"

#include <gtest/gtest.h>

#include <future>

#include "host/desktop/test_x_server.h"

using namespace std::chrono_literals;

namespace {

TEST(DesktopSettings, areWaitedFor) {
    host::TestXServer server(100, 100);
    EXPECT_FALSE(host::waitForDesktopSettings({10ms}));
    auto waiting =
        std::async(std::launch::async, [] { return host::waitForDesktopSettings({1min}); });
    const xcb_window_t window = server.paint({0, 0, 1, 1}, 0);
    host::x11::Server desktop;
    ASSERT_TRUE(desktop.open());
    xcb_set_selection_owner(desktop.connection(), window, desktop.atom("_XSETTINGS_S0"), 0);
    xcb_flush(desktop.connection());
    EXPECT_TRUE(waiting.get());

    setenv("DISPLAY", ":65000", true);
    EXPECT_FALSE(host::waitForDesktopSettings({}));
}

}  // namespace
