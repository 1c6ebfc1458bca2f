#include "agent/support/desktop.h"

#include <gtest/gtest.h>

#include <future>

#include "host/test_display.h"
#include "host/testing.h"
#include "host/user.h"
#include "platform/folders.h"

using namespace std::chrono_literals;

// Whoever waited here without reason would do so for ever.
TEST(Desktop, OfTheConsoleIsWaitedForWhileTheMachineStarts) {
    host::TestHost machine;
    setupAppDataDir(machine.path() + "data");
    machine.set({{"elevated", true}, {"uptime", 119}});
    EXPECT_TRUE(harlen::desktopOfConsole().empty()) << "a server";
    machine.system("/etc/systemd/system/display-manager.service", "");
    machine.set({{"uptime", 120}});
    EXPECT_TRUE(harlen::desktopOfConsole().empty());

    machine.set({{"uptime", 119}});
    auto found = std::async(std::launch::async, harlen::desktopOfConsole);
    EXPECT_EQ(found.wait_for(100ms), std::future_status::timeout);
    const host::TestDisplay display;
    const nlohmann::json greeter = {{"id", 2},
                                    {"user", host::processUser().name},
                                    {"greeter", true},
                                    {"environment", {{"DISPLAY", display.name()}}}};
    machine.set({{"consoleSession", 2}, {"sessions", {greeter}}});
    EXPECT_EQ(found.get()["DISPLAY"], display.name());
}
