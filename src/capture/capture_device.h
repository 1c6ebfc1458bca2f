#pragma once

#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "capture/capture_method.h"
#include "capture/desktop.h"
#include "capture/options.h"
#include "runtime/context.h"
#include "runtime/thread.h"

namespace nspw {

class PointerImage;
class VideoFrame;

// Captures one display at a time, by the best method that can. Which display that is stands in the
// options; whoever changes it there, or asks for another, is served on the device's own thread.
// For single pictures the thread isn't needed: TakeSnapshot() works without it.
//
// The desktop and the options must outlive the device.
class CaptureDevice {
public:
    CaptureDevice(Desktop& desktop, Options& options);
    // A derived class calls Stop() first.
    virtual ~CaptureDevice();
    CaptureDevice(const CaptureDevice&) = delete;
    CaptureDevice& operator=(const CaptureDevice&) = delete;

    // Tried in the order in which they are added, before the device is used.
    void addCaptureMethod(std::shared_ptr<ScreenCaptureMethod> method);

    void Start();  // nothing is captured until SelectDisplay()
    void Stop();
    bool isThreadRunning() const { return m_thread.isRunning(); }

    void SelectDisplay(const std::string& name);  // empty: the primary one
    void reset();                                 // chooses the method again

    std::string currentDisplayName() const;
    Rectangle currentDisplayRect() const { return m_desktop.displayRect(currentDisplayName()); }
    std::shared_ptr<ScreenCaptureMethod> currentCaptureMethod() const;
    Region desktopRegion() const { return m_desktop.desktopRegion(); }
    // From the desktop's to those of a display; without a name, the current one.
    Rectangle toDisplayCoordinates(Rectangle rect, const std::string& display = {}) const;
    Region toDisplayCoordinates(const Region& region, const std::string& display = {}) const;

    // The picture of the pointer as it is now. It is empty where the device doesn't see one.
    virtual std::shared_ptr<PointerImage> pointerImage();
    // The current display as a frame for whoever encodes it, and how many there have been. A frame
    // is handed out again while nothing is new; 0 comes without one. The gate, if any, may refuse.
    virtual int grabVideoFrame(std::shared_ptr<VideoFrame>& frame,
                               const std::function<bool()>& isRefused = {});

    // Whoever delivers pictures keeps the last one here, to compare the next with. It is gone once
    // another display is captured, or in another way.
    void keepLastFrame(std::shared_ptr<BitmapBuffer> frame);
    std::shared_ptr<BitmapBuffer> lastFrame() const;

    // How long to wait from one picture to the next, in milliseconds. A machine with one processor
    // has other work to do as well.
    static int frameIntervalMs();
    static int fastFrameIntervalMs();

    // Tells which part of a region may be seen.
    using RegionProvider = std::function<Region(const Region&)>;
    // Fills the bitmap with a display, black where it may not be seen. What can't be captured is
    // logged and leaves the bitmap as it was.
    void TakeSnapshot(const std::string& display, BitmapBuffer& target,
                      const RegionProvider& visiblePart = {});

    Desktop& desktop() const { return m_desktop; }
    Options& options() const { return m_options; }
    ev::ContextInterface& context() { return m_context; }

    // What has changed on the screen, and which of the two collections it belongs to. Whoever
    // delivers pictures empties one with each.
    signals::signal<Region, bool> regionChanged;
    Region takePendingRegion(bool alternative = false);

    signals::signal<> eventThreadStarted;
    signals::signal<> eventThreadStopped;
    signals::signal<> eventDisplayChanged;  // display, its place, or the method
    signals::signal<> eventPointerShapeChanged;
    signals::signal<> eventPointerMoved;
    signals::signal<> eventReset;  // emit it to choose the method again

protected:
    // What goes on beside capturing. The first on the device's thread, the second when that has
    // ended.
    virtual void attachHooks() {}
    virtual void detachHooks() {}
    virtual void dropVideoFrame() {}

    std::recursive_mutex& mutex() const { return m_mutex; }

private:
    void checkDisplay();
    void setDevice(std::string display, bool force);
    std::shared_ptr<ScreenCaptureMethod> openFirst(std::string& display);
    void captureScreenShot(const Rectangle& display, BitmapBuffer& target);

    Desktop& m_desktop;
    Options& m_options;
    Option<std::string> m_displayCurrent;
    Option<std::string> m_displayPrimary;
    Option<bool> m_privacy;
    ev::RunnableContext m_context;
    signals::signal<std::string, bool> m_displayRequested;  // name, and whether to do it again

    // Held while the method is chosen or asked for a frame, but never while others are told.
    mutable std::recursive_mutex m_mutex;
    std::vector<std::shared_ptr<ScreenCaptureMethod>> m_methods;  // the last captures nothing
    std::shared_ptr<ScreenCaptureMethod> m_currentMethod;
    Rectangle m_currentRect;
    std::shared_ptr<BitmapBuffer> m_lastFrame;
    std::array<Region, 2> m_pendingRegions;
    std::string m_fallbackLoggedFor;
    std::string m_checkedDisplay;  // the last wish in the options that was looked at

    // Only for its text: methods ask for that while another thread holds the other one for them.
    mutable std::mutex m_displayMutex;
    std::string m_currentDisplay;

    bool m_isStarted = false;
    signals::has_slots m_slots;
    CThread m_thread;
};

}  // namespace nspw
