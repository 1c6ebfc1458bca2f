#include "capture/capture_device.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "capture/pointer_image.h"
#include "log/log.h"

namespace nspw {

using signals::Delivery;

CaptureDevice::CaptureDevice(Desktop& desktop, Options& options)
    : m_desktop(desktop),
      m_options(options),
      m_displayCurrent(options, keys::displayCurrent),
      m_displayPrimary(options, keys::displayPrimary),
      m_privacy(options, keys::displayPrivacy),
      m_checkedDisplay(m_displayCurrent.value()) {
    m_methods.push_back(std::make_shared<ScreenCaptureMethod>(*this));
    m_currentMethod = m_methods.back();
    m_currentMethod->eventReset.connect(&m_slots, [this] { reset(); });
    eventReset.connect(&m_slots, [this] { reset(); });

    // Always queued: a method that asks for another one is still at work.
    CallDelegator& ownThread = m_context.getCallDelegator();
    m_displayCurrent.eventChanged.connect(
        &m_slots, [this] { checkDisplay(); }, ownThread, Delivery::AlwaysQueued);
    m_displayRequested.connect(
        &m_slots, [this](const std::string& name, bool force) { setDevice(name, force); },
        ownThread, Delivery::AlwaysQueued);
    regionChanged.connect(
        &m_slots,
        [this](const Region& region, bool alternative) {
            const std::lock_guard lock(m_mutex);
            m_pendingRegions[alternative].unite(region);
        },
        ownThread);
    m_privacy.eventChanged.connect(
        &m_slots,
        [this] {
            LOG(NSPW, WARNING) << "Privacy changed, resetting";
            reset();
        },
        ownThread, Delivery::AlwaysQueued);
}

CaptureDevice::~CaptureDevice() {
    Stop();
    m_slots.disconnect_all();
    m_currentMethod->close();
}

void CaptureDevice::addCaptureMethod(std::shared_ptr<ScreenCaptureMethod> method) {
    method->eventReset.connect(&m_slots, [this] { reset(); });
    m_methods.insert(m_methods.end() - 1, std::move(method));
}

void CaptureDevice::Start() {
    m_isStarted = true;
    m_thread.start("nspw_cap", [this] {
        eventThreadStarted.emit();
        attachHooks();
        m_context.exec();
        eventThreadStopped.emit();
    });
}

void CaptureDevice::Stop() {
    if (!std::exchange(m_isStarted, false))
        return;
    m_thread.requestStop();
    m_thread.wait();
    {
        const std::lock_guard lock(m_mutex);
        m_currentMethod->close();
        m_currentMethod = m_methods.back();
    }
    detachHooks();
}

void CaptureDevice::SelectDisplay(const std::string& name) {
    const std::string chosen = name.empty() ? m_displayPrimary.value() : name;
    if (chosen.empty())
        eventDisplayChanged.emit();
    else
        m_displayRequested.emit(chosen, false);
}

void CaptureDevice::reset() {
    m_displayRequested.emit(currentDisplayName(), true);
}

void CaptureDevice::checkDisplay() {
    const std::string wanted = m_checkedDisplay = m_displayCurrent.value();
    const auto names = m_desktop.displayNamesWithDesktop();
    if (std::ranges::find(names, wanted) != names.end()) {
        SelectDisplay(wanted);
        return;
    }
    LOGF(NSPW, WARNING, "Unknown display requested %s\n", wanted.c_str());
    SelectDisplay(m_desktop.primaryDisplayName());
}

void CaptureDevice::setDevice(std::string display, bool force) {
    bool hasChanged = false;
    {
        const std::lock_guard lock(m_mutex);
        if (display.empty())
            display = m_displayPrimary.value();
        if (display.empty())
            display = m_desktop.primaryDisplayName();
        const std::string previousDisplay = currentDisplayName();
        if (display == previousDisplay && m_currentMethod != m_methods.back() && !force) {
            LOGF(NSPW, WARNING, "Ignoring SetDevice - Already capturing %s on %s\n",
                 display.c_str(), m_currentMethod->name().c_str());
            return;
        }
        const auto previousMethod = m_currentMethod;
        previousMethod->close();
        m_currentMethod = openFirst(display);
        {
            const std::lock_guard naming(m_displayMutex);
            m_currentDisplay = display;
        }
        const Rectangle previousRect = std::exchange(m_currentRect, currentDisplayRect());
        m_lastFrame = nullptr;
        dropVideoFrame();
        hasChanged = m_currentMethod != previousMethod || display != previousDisplay ||
                     m_currentRect != previousRect;
    }
    // Unless the user has wished for another one meanwhile, which is still in the queue.
    if (m_displayCurrent.value() == m_checkedDisplay) {
        m_checkedDisplay = display;
        m_options.setString(keys::displayCurrent, display);
    }
    if (hasChanged)
        eventDisplayChanged.emit();
}

namespace {

bool tryToOpen(ScreenCaptureMethod& method, const std::string& display) {
    try {
        if (!method.open(display))
            return false;
    } catch (const std::exception& e) {
        LOGF(NSPW, INFO, "%s\n", e.what());
        return false;
    }
    LOGF(NSPW, INFO, "Capture switching to %s for %s\n", method.name().c_str(),
         display.empty() ? "primary" : display.c_str());
    return true;
}

}  // namespace

// When no method can open the display, it becomes the primary one.
std::shared_ptr<ScreenCaptureMethod> CaptureDevice::openFirst(std::string& display) {
    const auto last = m_methods.back();
    for (const auto& method : m_methods) {
        if (method != last && tryToOpen(*method, display)) {
            m_fallbackLoggedFor.clear();
            return method;
        }
    }
    if (display != m_fallbackLoggedFor) {
        LOGF(NSPW, WARNING, "No capture method could hook %s, falling back to primary\n",
             display.c_str());
        m_fallbackLoggedFor = display;
    }
    display = m_desktop.primaryDisplayName();
    const auto opened =
        std::ranges::find_if(m_methods, [](const auto& method) { return tryToOpen(*method, ""); });
    return opened == m_methods.end() ? last : *opened;
}

std::shared_ptr<PointerImage> CaptureDevice::pointerImage() {
    return std::make_shared<PointerImage>();
}

int CaptureDevice::grabVideoFrame(std::shared_ptr<VideoFrame>&, const std::function<bool()>&) {
    return 0;
}

void CaptureDevice::keepLastFrame(std::shared_ptr<BitmapBuffer> frame) {
    const std::lock_guard lock(m_mutex);
    m_lastFrame = std::move(frame);
}

std::shared_ptr<BitmapBuffer> CaptureDevice::lastFrame() const {
    const std::lock_guard lock(m_mutex);
    return m_lastFrame;
}

Region CaptureDevice::takePendingRegion(bool alternative) {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_pendingRegions[alternative], {});
}

std::string CaptureDevice::currentDisplayName() const {
    const std::lock_guard lock(m_displayMutex);
    return m_currentDisplay;
}

std::shared_ptr<ScreenCaptureMethod> CaptureDevice::currentCaptureMethod() const {
    const std::lock_guard lock(m_mutex);
    return m_currentMethod;
}

Rectangle CaptureDevice::toDisplayCoordinates(Rectangle rect, const std::string& display) const {
    const Rectangle area = m_desktop.displayRect(display.empty() ? currentDisplayName() : display);
    return toRectangle({rect.x - area.x, rect.y - area.y, rect.width, rect.height});
}

Region CaptureDevice::toDisplayCoordinates(const Region& region, const std::string& display) const {
    Region moved = region;
    const Point origin = toDisplayCoordinates(Rectangle(), display).origin();
    moved.translate(origin);
    return moved;
}

namespace {

bool hasOneProcessor() {
    static const bool hasOne = std::thread::hardware_concurrency() < 2;
    return hasOne;
}

}  // namespace

int CaptureDevice::frameIntervalMs() {
    return hasOneProcessor() ? 250 : 50;
}

int CaptureDevice::fastFrameIntervalMs() {
    return hasOneProcessor() ? 250 : 33;
}

namespace {

// The pixels of the target that show any of the part. Both axes are stretched by themselves.
Rectangle shownAt(const Rectangle& part, const Rectangle& display, Size target) {
    const auto first = [](int64_t at, int size, int targetSize) {
        return int(at * targetSize / size);
    };
    const auto end = [](int64_t at, int size, int targetSize) {
        return int((at * targetSize + size - 1) / size);
    };
    const int left = part.x - display.x, top = part.y - display.y;
    const int x = first(left, display.width, target.width);
    const int y = first(top, display.height, target.height);
    return toRectangle({x, y, end(left + part.width, display.width, target.width) - x,
                        end(top + part.height, display.height, target.height) - y});
}

}  // namespace

void CaptureDevice::TakeSnapshot(const std::string& display, BitmapBuffer& target,
                                 const RegionProvider& visiblePart) {
    const Rectangle area = m_desktop.displayRect(display);
    captureScreenShot(area, target);
    if (!visiblePart)
        return;
    Region hidden(area);
    hidden.subtract(visiblePart(area));
    for (const Rectangle& part : hidden.rectangles())
        target.clearRectangle(shownAt(part, area, target.size()));
}

void CaptureDevice::captureScreenShot(const Rectangle& display, BitmapBuffer& target) {
    const auto capture = [&] {
        for (const auto& method : m_methods) {
            if (method->snapshot(display, target))
                return;
        }
    };
    if (switchToInputDesktop()) {
        capture();
        return;
    }
    // A thread with windows can't leave its desktop, a new one can.
    CThread thread;
    thread.start("nspw_snap", capture);
    thread.wait();
}

}  // namespace nspw
