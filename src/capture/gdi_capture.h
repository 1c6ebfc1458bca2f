#pragma once

#include <atomic>

#include "capture/capture_device_win.h"
#include "capture/display_acceleration.h"
#include "runtime/timer.h"

namespace nspw {

// Copies displays from the screen: the method that works wherever a user sees one.
//
// While it is open it also watches the pointer for the device. When copies keep failing it raises a
// notice in the options, and takes it back with the first good one.
class ScreenCaptureWinGDI : public ScreenCaptureMethod {
public:
    explicit ScreenCaptureWinGDI(CaptureDeviceWin& device);

    std::string name() const override { return "GDI"; }
    bool open(const std::string& display) override;  // throws when the screen can't be copied
    void close() override;
    void capture(const Rectangle& part, Size scaledSize, std::vector<MoveRect>* moves,
                 Region* changed) override;
    bool snapshot(const Rectangle& display, BitmapBuffer& target) override;

private:
    void captureDisplay(const Rectangle& part, BitmapBuffer& target, Point to, Size scaledSize);
    host::ErrorCode copy(const Rectangle& part, Size size, BitmapBuffer& target, Point to) const;
    void countFailure();
    void endFailures(bool wasSecure);
    void followForegroundWindow();
    void checkPointerShape();
    void checkPointerPosition();

    CaptureDeviceWin& m_win;
    const int m_accelerationTolerance;  // milliseconds
    std::shared_ptr<DesktopEffectHardwareAcceleration> m_acceleration;
    std::atomic<int> m_failures = 0;  // in a row

    std::vector<MoveRect> m_moves;
    Desktop::WindowId m_trackedWindow = 0;
    Rectangle m_trackedRect;

    uint64_t m_lastCursor = 0;
    std::pair<int, int> m_lastPointer;
    const std::unique_ptr<ev::Timer> m_shapeTimer;
    const std::unique_ptr<ev::Timer> m_positionTimer;
    signals::has_slots m_slots;
};

}  // namespace nspw
