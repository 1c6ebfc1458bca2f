#include "capture/screen_snapshot.h"

#include <gtest/gtest.h>

#include <boost/endian/conversion.hpp>

#include "host/desktop/test_x_server.h"
#include "host/desktop/testing.h"
#include "host/testing.h"

namespace {

using host::Rect;

constexpr uint16_t red = 0xF800, green = 0x07E0, blue = 0x001F, white = 0xFFFF, black = 0;

// The thumbnail's pixels from the top, out of the file.
class Thumbnail {
public:
    explicit Thumbnail(std::string file) : m_file(std::move(file)) {}

    const std::string& file() const { return m_file; }
    uint16_t at(int x, int y) const { return number<uint16_t>(66 + ((44 - y) * 60 + x) * 2); }
    template <class T>
    T number(int offset) const {
        return boost::endian::endian_load<T, sizeof(T), boost::endian::order::little>(
            reinterpret_cast<const uint8_t*>(m_file.data()) + offset);
    }
    // How many pixels have that colour in an area.
    int count(const Rect& area, uint16_t colour) const {
        int found = 0;
        for (int y = area.y; y < area.y + area.height; ++y) {
            for (int x = area.x; x < area.x + area.width; ++x)
                found += at(x, y) == colour;
        }
        return found;
    }

private:
    const std::string m_file;
};

class Snapshot : public testing::Test {
protected:
    Thumbnail grab(const nspw::CaptureDevice::RegionProvider& visible = {}) {
        return Thumbnail(
            nspw::ScreenSnapshot(desktop, 60, 45, nullptr, nullptr, visible).grabBitmapFile());
    }

    host::TestHost machine;
    nspw::Desktop desktop;
};

const host::Display fullHd{.name = R"(\\.\DISPLAY1)", .area = {0, 0, 1920, 1080}, .primary = true};

TEST_F(Snapshot, ShowsARealScreen) {
    host::TestXServer server(1920, 1080);
    server.paint({0, 0, 960, 540}, 0xFF0000);
    server.paint({960, 0, 960, 540}, 0x00FF00);
    server.paint({0, 540, 960, 540}, 0x0000FF);
    server.paint({960, 540, 960, 540}, 0xFFFFFF);

    const Thumbnail thumbnail = grab();
    EXPECT_EQ(thumbnail.file().size(), 5466);
    EXPECT_EQ(thumbnail.number<uint16_t>(28), 16);
    EXPECT_EQ(thumbnail.number<uint32_t>(54), red);
    EXPECT_EQ(thumbnail.number<uint32_t>(58), green);
    EXPECT_EQ(thumbnail.number<uint32_t>(62), blue);
    EXPECT_EQ(thumbnail.count({0, 0, 30, 22}, red), 30 * 22);
    EXPECT_EQ(thumbnail.count({30, 0, 30, 22}, green), 30 * 22);
    EXPECT_EQ(thumbnail.count({0, 23, 30, 22}, blue), 30 * 22);
    EXPECT_EQ(thumbnail.count({30, 23, 30, 22}, white), 30 * 22);

    // The left half may be seen.
    const Thumbnail half = grab([](const nspw::Region& all) {
        nspw::Rectangle part = all.boundingBox();
        part.width /= 2;
        return part;
    });
    EXPECT_EQ(half.count({30, 0, 30, 45}, black), 30 * 45);
    EXPECT_EQ(half.count({0, 0, 30, 45}, black), 0);
}

TEST_F(Snapshot, IsBlackWhereNothingMayBeSeen) {
    host::MemoryScreen screen;
    screen.displays = {fullHd};
    screen.painted = {{fullHd.area, 0xFFFFFF}};
    EXPECT_EQ(grab([](const nspw::Region& all) { return all; }).count({0, 0, 60, 45}, white),
              60 * 45);
    EXPECT_EQ(grab([](const nspw::Region&) { return nspw::Region(); }).count({0, 0, 60, 45}, black),
              60 * 45);
    // What shows a single hidden pixel is hidden.
    const Thumbnail dot = grab([](nspw::Region all) {
        all.subtract(nspw::Rectangle(1919, 1079, 1, 1));
        return all;
    });
    EXPECT_EQ(dot.count({0, 0, 60, 45}, black), 1);
    EXPECT_EQ(dot.at(59, 44), black);
}

TEST_F(Snapshot, IsBlackWhenTheScreenCantBeCaptured) {
    host::MemoryScreen screen;
    EXPECT_EQ(grab().count({0, 0, 60, 45}, black), 60 * 45);

    screen.displays = {fullHd};
    screen.painted = {{fullHd.area, 0xFFFFFF}};
    machine.set({{"fail", {{"screen.grab", {5, 0}}}}});
    nspw::ScreenSnapshot snapshot(desktop, 60, 45);
    EXPECT_EQ(Thumbnail(snapshot.grabBitmapFile()).count({0, 0, 60, 45}, black), 60 * 45);
    EXPECT_EQ(Thumbnail(snapshot.grabBitmapFile()).count({0, 0, 60, 45}, white), 60 * 45);
}

TEST_F(Snapshot, TakesThePrimaryDisplayOfSeveral) {
    host::MemoryScreen screen;
    host::Display left = fullHd;
    left.name = R"(\\.\DISPLAY2)";
    left.area.x = -1920;
    left.primary = false;
    screen.displays = {left, fullHd};
    screen.painted = {{left.area, 0x0000FF}, {fullHd.area, 0x00FF00}};
    EXPECT_EQ(grab().count({0, 0, 60, 45}, green), 60 * 45);
}

TEST_F(Snapshot, HasAnEvenWidthOrNothing) {
    host::MemoryScreen screen;
    screen.displays = {fullHd};
    EXPECT_EQ(nspw::ScreenSnapshot(desktop, 61, 45).grabBitmapFile().size(), 5466);
    EXPECT_EQ(nspw::ScreenSnapshot(desktop, 1, 45).grabBitmapFile(), "");
    EXPECT_EQ(nspw::ScreenSnapshot(desktop, 60, 0).grabBitmapFile(), "");
}

// The thread that asks can't go to the desktop with the user's input, but a new one can. There the
// end of a notice has the device choose its method again, and others may ask for that.
TEST_F(Snapshot, GoesToTheInputDesktopOnAnotherThread) {
    host::MemoryScreen screen;
    screen.displays = {fullHd};
    screen.painted = {{fullHd.area, 0xFFFFFF}};
    nspw::Options options;
    options.setBool(nspw::keys::desktopSecure, true);
    nspw::CaptureDeviceWin device(desktop, options);
    nspw::ScreenSnapshot snapshot(desktop, 60, 45, &device, &options);
    std::string method;
    signals::has_slots slots;
    options.eventChanged.connect(&slots, [&] { method = device.currentCaptureMethod()->name(); });
    std::string thread;
    screen.onGrab = [&] { thread = AThread::currentName(); };
    machine.set({{"inputDesktop", "Winlogon"}, {"fail", {{"desktop.enter", {5}}}}});
    EXPECT_EQ(Thumbnail(snapshot.grabBitmapFile()).count({0, 0, 60, 45}, white), 60 * 45);
    EXPECT_EQ(thread, "nspw_snap");
    EXPECT_FALSE(options.getBool(nspw::keys::desktopSecure));
    EXPECT_EQ(method, "Default");
}

}  // namespace
