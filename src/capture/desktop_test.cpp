#include "capture/desktop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "capture/scaling.h"
#include "host/desktop/testing.h"
#include "host/registry.h"
#include "host/testing.h"
#include "log/config.h"

namespace {

using host::Window;
using nspw::kWholeDesktopName;
using nspw::Rectangle;
using nspw::Towards;
using testing::ElementsAre;
using testing::IsEmpty;

class Desktop : public testing::Test {
protected:
    host::TestHost machine;
    host::MemoryScreen screen;
    nspw::Desktop desktop;
};

TEST_F(Desktop, TellsAboutDisplays) {
    EXPECT_THAT(desktop.displayNamesWithDesktop(), IsEmpty());
    EXPECT_EQ(desktop.displayRect(kWholeDesktopName), Rectangle());

    screen.displays = {{.name = "main", .area = {0, 0, 1920, 1080}, .dpi = 144, .primary = true},
                       {.name = "right", .area = {1920, 0, 1281, 1024}, .dpi = 72}};
    EXPECT_THAT(desktop.displayNamesWithDesktop(), ElementsAre("main", "right", kWholeDesktopName));
    EXPECT_EQ(desktop.displayRect("right"), Rectangle(1920, 0, 1280, 1024));
    EXPECT_EQ(desktop.displayRect(kWholeDesktopName), Rectangle(0, 0, 3200, 1080));
    EXPECT_EQ(desktop.displayRect(""), Rectangle(0, 0, 1920, 1080));
    EXPECT_EQ(desktop.displayRect("gone"), Rectangle());
    EXPECT_EQ(desktop.displayScalePercent(""), 150);
    EXPECT_EQ(desktop.displayScalePercent("right"), 100);
    EXPECT_EQ(desktop.displayScalePercent(kWholeDesktopName), 150);
}

TEST_F(Desktop, KnowsServersWithoutAShell) {
    EXPECT_TRUE(desktop.hasGraphicalShell());
    auto levels = host::RegistryKey::open(
        host::Hive::LocalMachine,
        "Software\\Microsoft\\Windows NT\\CurrentVersion\\Server\\ServerLevels",
        host::Open::Create);
    levels->setValue("ServerCore", {4, "1"});
    EXPECT_FALSE(desktop.hasGraphicalShell());
}

TEST_F(Desktop, ListsDisplaysAsText) {
    screen.displays = {{.name = R"(\\.\DISPLAY1)", .area = {0, 0, 1920, 1080}, .primary = true}};
    EXPECT_EQ(desktop.displayListText(),
              R"(@Desktop:297FC9FAE507475ADACBCC22E283821=h=1080\;s=100\;w=1920\;x=0\;y=0;)"
              R"(\\\\.\\DISPLAY1=h=1080\;s=100\;w=1920\;x=0\;y=0)");
}

TEST_F(Desktop, ShowsOnlyWindowsThatOneCanSee) {
    const host::Rect area{0, 0, 10, 10};
    screen.windows = {{.id = 1, .area = area},
                      {.id = 2, .area = {0, 0, 10, 0}},
                      {.id = 3, .area = area, .opacity = 1},
                      {.id = 4, .area = area, .opacity = 2},
                      {.id = 5, .area = area, .cloaked = true},
                      {.id = 6, .area = area, .visible = false}};
    std::vector<uint64_t> shown;
    for (const Window& window : screen.windows) {
        if (desktop.isWindowShown(window.id))
            shown.push_back(window.id);
    }
    EXPECT_THAT(shown, ElementsAre(1, 4));
    machine.set({{"osType", "0x14120101"}});  // before there were cloaked ones
    EXPECT_TRUE(desktop.isWindowShown(5));
}

TEST_F(Desktop, ListsTheWindowsOfTheTaskSwitcher) {
    const host::Rect area{0, 0, 10, 10};
    screen.windows = {
        {.id = 1, .area = area, .process = 11, .owner = 2},  // a dialog
        {.id = 2, .area = area, .process = 11},
        {.id = 3, .area = area, .process = 13, .tool = true},
        {.id = 4, .area = area, .process = 14, .lastActivePopup = 5},  // its dialog is hidden
        {.id = 5, .area = area, .process = 14, .owner = 4, .visible = false},
        {.id = 6, .area = area, .process = 16, .owner = 7},  // belong to each other
        {.id = 7, .area = area, .process = 16, .owner = 6},
        {.id = 8, .area = area, .process = 11},
    };
    EXPECT_THAT(desktop.taskWindows(), testing::IsSupersetOf({2, 8}));
    EXPECT_THAT(desktop.taskWindows(), testing::Not(testing::Contains(testing::AnyOf(1, 3, 4, 5))));
    EXPECT_EQ(desktop.taskWindowOfProcess(11), 8);
    EXPECT_EQ(desktop.taskWindowOfProcess(13), 0);
}

TEST_F(Desktop, SeesThroughTheFramesOfApps) {
    const host::Rect area{0, 0, 10, 10};
    screen.windows = {
        {.id = 1, .area = area, .className = "ApplicationFrameWindow", .process = 50},
        {.id = 2, .className = "IME", .process = 50, .owner = 1},
        {.id = 3, .className = "MSCTFIME UI", .process = 60, .owner = 2},
        {.id = 4, .className = "StartMenuSizingFrame", .process = 70},
        {.id = 5, .process = 80, .shell = true},
    };
    EXPECT_EQ(desktop.windowProcessId(1), 60);
    EXPECT_EQ(desktop.windowProcessId(4), 80);
    EXPECT_THAT(desktop.taskWindows(), ElementsAre(1, 1));
    EXPECT_THAT(desktop.shellProcessIds(), ElementsAre(80));
    machine.set({{"osType", "0x14140101"}});
    EXPECT_EQ(desktop.windowProcessId(1), 50);
}

TEST_F(Desktop, TakesNoMoreOfATitleThanFits) {
    screen.windows = {{.id = 1, .title = std::string("Letter\0secret", 13)},
                      {.id = 2, .title = std::string(253, 'x') + "\U0001F600"},
                      {.id = 3, .title = std::string(5000, 'x')}};
    EXPECT_EQ(desktop.windowTitle(1), "Letter");
    EXPECT_EQ(desktop.windowTitle(2), std::string(253, 'x'));
    EXPECT_EQ(desktop.windowTitle(3), std::string(254, 'x'));
    EXPECT_EQ(desktop.windowTitle(4), "");
}

TEST_F(Desktop, SaysWhyAThreadCantFollowTheUser) {
    EXPECT_TRUE(nspw::switchToInputDesktop());
    machine.set({{"inputDesktop", "Winlogon"}});
    EXPECT_FALSE(nspw::isInputDesktop());

    const tavlo::Capture log(tavlo::Category::NSPW);
    machine.set({{"fail", {{"desktop.open", {5, 0, 5}}, {"desktop.enter", {5}}}}});
    EXPECT_FALSE(nspw::isInputDesktop());
    EXPECT_FALSE(nspw::switchToInputDesktop());
    EXPECT_FALSE(nspw::switchToInputDesktop());
    EXPECT_THAT(log.texts(), ElementsAre("IDS OID (5)", "SID OID (5)", "SID STD (5)"));

    machine.set({{"fail", {{"desktop.open", 624}}}});
    EXPECT_TRUE(nspw::isInputDesktop());
    machine.set({{"fail", nullptr}, {"inputDesktop", nullptr}});
    EXPECT_TRUE(nspw::switchToInputDesktop());
}

TEST(Scaling, GoesBothWays) {
    EXPECT_EQ(nspw::scaleRatio({0, 0, 1920, 1080}, {0, 0, 60, 45}), 32000);
    EXPECT_EQ(nspw::scaleRatio({0, 0, 1920, 1080}, {}), 1000);
    EXPECT_EQ(nspw::scaleRect(32000, {100, 50, 33, 10}, Towards::Bitmap, true),
              Rectangle(3, 1, 3, 2));
    EXPECT_EQ(nspw::scaleRect(2000, {-3, 5, 7, 7}, Towards::Bitmap, false), Rectangle(-1, 2, 3, 3));
    EXPECT_EQ(nspw::scaleRect(0, {1, 1, 5, 5}, Towards::Bitmap, true), Rectangle());
    EXPECT_EQ(nspw::scaleRect(65'000'000, {1, 1, 5, 5}, Towards::Display, true),
              Rectangle(32767, 32767, 65535, 65535));

    Rectangle part(3, 0, 5, 4);
    EXPECT_EQ(nspw::alignScaledRect(2000, part, {0, 0, 100, 100}, Towards::Bitmap),
              Rectangle(1, 0, 3, 2));
    EXPECT_EQ(part, Rectangle(3, 0, 6, 4));

    nspw::Region region(Rectangle(0, 0, 10, 10));
    region.unite(Rectangle(100, 100, 10, 10));
    EXPECT_THAT(nspw::scaleRegion(500, region, {}, Towards::Bitmap, false).rectangles(),
                ElementsAre(Rectangle(0, 0, 20, 20), Rectangle(200, 200, 20, 20)));
}

}  // namespace
