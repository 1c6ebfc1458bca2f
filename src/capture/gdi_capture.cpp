#include "capture/gdi_capture.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <stdexcept>

#include "config/registry_config_db.h"
#include "log/log.h"
#include "nls/text.h"
#include "runtime/clocks.h"

namespace nspw {

namespace {

// One slow capture is enough for the whole process; then nobody looks any more.
std::atomic<bool> accelerationChecked = false;

void requireScreen() {
    const auto [step, code] = host::screen().probe();
    if (step == 0)
        return;
    if (step <= 3)
        throw std::runtime_error("Out of resources (" + std::to_string(step) + ":" +
                                 std::to_string(code) + ")");
    throw std::runtime_error(step == 4   ? "BitBlt not supported"
                             : step == 5 ? "GetDIBits not supported"
                                         : "Display is less than 256 colors");
}

}  // namespace

ScreenCaptureWinGDI::ScreenCaptureWinGDI(CaptureDeviceWin& device)
    : ScreenCaptureMethod(device),
      m_win(device),
      m_accelerationTolerance(CRegistryConfigDB(host::Hive::LocalMachine, "Software\\Olvane")
                                  .getInt("HardwareAccelerationTolerance", 750)),
      m_shapeTimer(device.context().createTimer()),
      m_positionTimer(device.context().createTimer()) {
    setFrameBuffer(FrameBufferWin32::create());
    m_shapeTimer->eventFired.connect(&m_slots, [this] { checkPointerShape(); });
    m_positionTimer->eventFired.connect(&m_slots, [this] { checkPointerPosition(); });
}

bool ScreenCaptureWinGDI::open(const std::string& display) {
    close();
    requireScreen();
    const auto names = m_device.desktop().displayNamesWithDesktop();
    if (!display.empty() && std::ranges::find(names, display) == names.end())
        return false;
    const host::PixelBits bits = host::screen().pixelBits();
    frameBuffer()->Resize(
        m_device.desktop().displayRect(display).size(),
        pixelFormatOfBitmap(bits.count, ColourMasks{bits.red, bits.green, bits.blue}));
    constexpr int doubleClickTime = 500;
    m_shapeTimer->restart(doubleClickTime + 100);
    m_positionTimer->restart(50);
    return true;
}

void ScreenCaptureWinGDI::close() {
    m_shapeTimer->stop();
    m_positionTimer->stop();
    m_moves.clear();
    m_trackedWindow = 0;
    setFrameBuffer(FrameBufferWin32::create());
}

void ScreenCaptureWinGDI::capture(const Rectangle& part, Size scaledSize,
                                  std::vector<MoveRect>* moves, Region* changed) {
    if (changed)
        changed->unite(part);
    // The screen gives nothing of a part that reaches over its edge.
    const Rectangle place = m_device.toDisplayCoordinates(part);
    const Rectangle visible = place.intersect({{}, frameBuffer()->size()});
    if (!visible.isEmpty()) {
        const auto cut = [](int64_t scaled, int shown, int whole) {
            return uint16_t((scaled * shown + whole - 1) / whole);
        };
        captureDisplay(toRectangle({part.x + visible.x - place.x, part.y + visible.y - place.y,
                                    visible.width, visible.height}),
                       *frameBuffer(), visible.origin(),
                       {cut(scaledSize.width, visible.width, part.width),
                        cut(scaledSize.height, visible.height, part.height)});
    }
    if (moves) {
        followForegroundWindow();
        *moves = std::exchange(m_moves, {});
    }
}

bool ScreenCaptureWinGDI::snapshot(const Rectangle& display, BitmapBuffer& target) {
    captureDisplay(display, target, {}, target.size());
    return true;
}

void ScreenCaptureWinGDI::captureDisplay(const Rectangle& part, BitmapBuffer& target, Point to,
                                         Size scaledSize) {
    const bool isOnInput = switchToInputDesktop();
    const bool wasSecure = m_device.options().getBool(keys::desktopSecure);
    const int64_t start = clocks::monotonicMilliseconds();
    const bool isScaled = !scaledSize.isEmpty();
    const host::ErrorCode error = isOnInput
                                      ? copy(part, isScaled ? scaledSize : part.size(), target, to)
                                      : host::ErrorCode(host::Error::NotAllowed);
    if (error) {
        LOGF(NSPW, ERROR, "%s failure [%u]\n", isScaled ? "StretchBlt" : "BitBlt", error);
        countFailure();
    }
    const bool isSlow = clocks::monotonicMilliseconds() - start > m_accelerationTolerance;
    if (isSlow && !accelerationChecked.exchange(true))
        m_acceleration = DesktopEffectHardwareAcceleration::acquire();
    if (!error)
        endFailures(wasSecure);
}

// By way of a picture of its own: what has been there stays when the screen goes away halfway.
host::ErrorCode ScreenCaptureWinGDI::copy(const Rectangle& part, Size size, BitmapBuffer& target,
                                          Point to) const {
    BitmapBuffer copied(formats::xrgb32, size);
    const PixelBlock block = copied.pixels();
    if (block.isEmpty())
        return host::Error::BadParameter;
    const host::Pixels pixels{block.row(0), block.width(), block.height(), int(block.stride())};
    if (const host::ErrorCode error = host::screen().grab({part.x, part.y, part.width, part.height},
                                                          pixels, target.smoothing()))
        return error;
    copied.blitUnscaled(target, copied.rectangle(), to);
    return host::Error::None;
}

void ScreenCaptureWinGDI::countFailure() {
    constexpr int tolerated = 25;
    if (++m_failures <= tolerated)
        return;
    Options& options = m_device.options();
    options.setString(keys::desktopSecureTitle, EX_TR("Unable to grab the remote screen image."));
    options.setString(keys::desktopSecureText,
                      EX_TR("The user context may have changed, or there may be a secure desktop "
                            "showing that requires user interaction."));
    options.setBool(keys::desktopSecure, true);
}

void ScreenCaptureWinGDI::endFailures(bool wasSecure) {
    m_failures = 0;
    if (m_device.options().getBool(keys::desktopSecure))
        m_device.options().setBool(keys::desktopSecure, false);
    if (!wasSecure)
        return;
    // Now a better method may work again.
    LOG(NSPW, WARNING) << "GDI switching desktops, resetting";
    eventReset.emit();
}

// A window that is dragged needn't be sent again.
void ScreenCaptureWinGDI::followForegroundWindow() {
    const Desktop& desktop = m_device.desktop();
    const Desktop::WindowId window = desktop.foregroundWindow();
    if (!desktop.isWindowShown(window)) {
        m_trackedWindow = 0;
        m_trackedRect = {};
        return;
    }
    const Rectangle rect = desktop.windowRect(window);
    if (window != m_trackedWindow) {
        if (!rect.isEmpty())
            m_trackedWindow = window;
    } else if (rect.origin() != m_trackedRect.origin() && rect.size() == m_trackedRect.size() &&
               !rect.isEmpty()) {
        m_moves.push_back({rect, m_trackedRect.origin()});
    }
    m_trackedRect = rect;
}

void ScreenCaptureWinGDI::checkPointerShape() {
    const auto cursor = m_win.currentCursor();
    const uint64_t id = cursor ? cursor->id : 0;
    if (std::exchange(m_lastCursor, id) != id)
        m_device.eventPointerShapeChanged.emit();
}

void ScreenCaptureWinGDI::checkPointerPosition() {
    const auto pointer = host::screen().pointer();
    constexpr double still = 3.0;
    if (!pointer || std::hypot(pointer->first - m_lastPointer.first,
                               pointer->second - m_lastPointer.second) <= still)
        return;
    m_lastPointer = *pointer;
    m_device.eventPointerMoved.emit();
}

}  // namespace nspw
