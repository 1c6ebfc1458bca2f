#include "capture/capture_device.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <stdexcept>

#include "capture/testing.h"
#include "host/desktop/testing.h"
#include "host/testing.h"
#include "log/config.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ScriptedMethod : public nspw::ScreenCaptureMethod {
public:
    ScriptedMethod(nspw::CaptureDevice& device, std::string name, std::set<std::string> opens)
        : ScreenCaptureMethod(device), m_name(std::move(name)), m_opens(std::move(opens)) {}

    std::string name() const override { return m_name; }
    bool open(const std::string& display) override {
        if (onOpen)
            onOpen();
        if (isBroken)
            throw std::runtime_error("Out of resources (1:8)");
        return m_opens.contains(display);
    }

    std::atomic<bool> isBroken = false;
    std::function<void()> onOpen;  // set it while nothing is opened

private:
    const std::string m_name;
    const std::set<std::string> m_opens;
};

class CaptureDevice : public testing::Test {
protected:
    CaptureDevice() {
        screen.displays = {{.name = "main", .area = {0, 0, 1920, 1080}, .primary = true},
                           {.name = "left", .area = {-1920, 0, 1920, 1080}},
                           {.name = "odd", .area = {0, 1080, 1920, 1080}}};
        device.addCaptureMethod(quick);
        device.addCaptureMethod(slow);
        device.eventDisplayChanged.connect(&slots, [this] { ++changes; });
        device.Start();
    }
    ~CaptureDevice() override { device.Stop(); }

    void select(const std::string& display) {
        options.setString("Server.Display.Current", display);
        nspw::settle(device);
    }
    std::string method() const { return device.currentCaptureMethod()->name(); }

    const host::TestHost machine;
    host::MemoryScreen screen;
    nspw::Desktop desktop;
    nspw::Options options;
    const tavlo::Capture log{tavlo::Category::NSPW};
    std::atomic<int> changes = 0;
    signals::has_slots slots;
    nspw::CaptureDevice device{desktop, options};
    std::shared_ptr<ScriptedMethod> quick =
        std::make_shared<ScriptedMethod>(device, "quick", std::set<std::string>{"main"});
    std::shared_ptr<ScriptedMethod> slow =
        std::make_shared<ScriptedMethod>(device, "slow", std::set<std::string>{"", "main", "left"});
};

TEST_F(CaptureDevice, TakesTheFirstMethodThatOpensTheDisplay) {
    EXPECT_EQ(method(), "Default");
    select("main");
    EXPECT_EQ(method(), "quick");
    EXPECT_EQ(changes, 1);
    select("left");
    EXPECT_EQ(method(), "slow");
    EXPECT_EQ(device.currentDisplayRect(), nspw::Rectangle(-1920, 0, 1920, 1080));
    EXPECT_EQ(device.toDisplayCoordinates({-1900, 5, 10, 10}), nspw::Rectangle(20, 5, 10, 10));
    EXPECT_EQ(changes, 2);
    EXPECT_THAT(log.texts(), ElementsAre("Capture switching to quick for main",
                                         "Capture switching to slow for left"));
}

TEST_F(CaptureDevice, KeepsTheLastFrameOfADisplay) {
    select("main");
    const auto frame = std::make_shared<nspw::BitmapBuffer>();
    device.keepLastFrame(frame);
    device.SelectDisplay("main");
    nspw::settle(device);
    EXPECT_EQ(device.lastFrame(), frame);
    select("left");
    EXPECT_EQ(device.lastFrame(), nullptr);
}

TEST_F(CaptureDevice, DoesNothingTwiceUnlessForced) {
    select("main");
    device.SelectDisplay("main");
    nspw::settle(device);
    EXPECT_TRUE(log.contains("Ignoring SetDevice - Already capturing main on quick"));
    device.reset();
    nspw::settle(device);
    EXPECT_EQ(changes, 1);
    screen.displays[0].area.width = 800;
    device.eventReset.emit();
    nspw::settle(device);
    EXPECT_EQ(changes, 2);
}

TEST_F(CaptureDevice, FallsBackToThePrimaryDisplay) {
    select("odd");
    EXPECT_EQ(options.getString("Server.Display.Current"), "main");
    EXPECT_TRUE(log.contains("No capture method could hook odd, falling back to primary"));
    EXPECT_TRUE(log.contains("Capture switching to slow for primary"));
    select("unheard of");
    EXPECT_TRUE(log.contains("Unknown display requested unheard of"));
    EXPECT_EQ(device.currentDisplayName(), "main");
}

TEST_F(CaptureDevice, GoesOnAfterAMethodThatThrows) {
    quick->isBroken = true;
    select("main");
    EXPECT_EQ(method(), "slow");
    slow->isBroken = true;
    device.reset();
    nspw::settle(device);
    EXPECT_EQ(method(), "Default");
    EXPECT_TRUE(log.contains("Out of resources (1:8)"));

    // The last resort asks for something better whenever it should capture.
    quick->isBroken = false;
    device.currentCaptureMethod()->capture({}, {}, nullptr, nullptr);
    nspw::settle(device);
    EXPECT_EQ(method(), "quick");
}

TEST_F(CaptureDevice, ChoosesAgainWhenPrivacyChanges) {
    select("left");
    options.setBool("Server.Privacy.Display", true);
    nspw::settle(device);
    EXPECT_TRUE(log.contains("Privacy changed, resetting"));
    device.Stop();
    EXPECT_EQ(method(), "Default");
    device.Start();
    select("main");
    EXPECT_EQ(method(), "quick");
}

// Choosing the method again takes its time.
TEST_F(CaptureDevice, KeepsAWishThatComesWhileItIsAtWork) {
    select("main");
    quick->onOpen = [&, isFirst = true]() mutable {
        if (std::exchange(isFirst, false))
            options.setString("Server.Display.Current", "left");
    };
    device.reset();
    nspw::settle(device);
    EXPECT_EQ(options.getString("Server.Display.Current"), "left");
    EXPECT_EQ(device.currentDisplayName(), "left");
}

TEST_F(CaptureDevice, CollectsWhatHasChanged) {
    device.regionChanged.emit(nspw::Rectangle(-10, 0, 10, 10), false);
    device.regionChanged.emit(nspw::Rectangle(0, 0, 10, 10), false);
    device.regionChanged.emit(nspw::Rectangle(5, 5, 1, 1), true);
    nspw::settle(device);
    const nspw::Region changed = device.takePendingRegion();
    EXPECT_THAT(changed.rectangles(), ElementsAre(nspw::Rectangle(-10, 0, 20, 10)));
    EXPECT_TRUE(device.takePendingRegion().isEmpty());
    EXPECT_FALSE(device.takePendingRegion(true).isEmpty());
    EXPECT_EQ(device.toDisplayCoordinates(changed, "left").boundingBox(),
              nspw::Rectangle(1910, 0, 20, 10));
}

TEST_F(CaptureDevice, SaysWhenThereIsNoDisplayToSelect) {
    device.SelectDisplay("");
    EXPECT_EQ(changes, 1);
    options.setString("Server.Display.Primary", "left");
    device.SelectDisplay("");
    nspw::settle(device);
    EXPECT_EQ(device.currentDisplayName(), "left");
}

}  // namespace
