#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "capture/pixels/region.h"
#include "host/desktop/screen.h"
#include "runtime/context.h"
#include "runtime/signals.h"

namespace nspw {

// Stands for all displays together, where a display's name is expected.
inline constexpr auto kWholeDesktopName = "@Desktop:297FC9FAE507475ADACBCC22E283821";

// The displays and windows of this machine. It keeps nothing: every answer is what the screen says
// now.
//
// An empty display name means the primary display. A display or window that doesn't exist has an
// empty rectangle.
class Desktop {
public:
    using WindowId = uint64_t;

    // The context is for components on this desktop that need a thread to work on.
    explicit Desktop(ev::ContextInterface* context = nullptr) : m_context(context) {}

    ev::ContextInterface* context() const { return m_context; }

    bool hasGraphicalShell() const;  // some servers are installed without one

    std::vector<std::string> displayNames() const;
    std::vector<std::string> displayNamesWithDesktop() const;
    std::string primaryDisplayName() const;
    Rectangle displayRect(const std::string& name) const;  // of an even width
    int displayScalePercent(const std::string& name) const;
    Region desktopRegion() const;
    Rectangle desktopBounds() const { return desktopRegion().boundingBox(); }
    // Each display's place and scale, for the other side of a session.
    std::string displayListText() const;

    std::string windowTitle(WindowId window) const;
    Rectangle windowRect(WindowId window) const;
    Region windowRegion(WindowId window) const;  // without what its shape leaves out
    WindowId foregroundWindow() const;           // 0: none
    bool isWindow(WindowId window) const;
    bool isWindowShown(WindowId window) const;
    bool isWindowMinimized(WindowId window) const;
    host::Picture windowIcon(WindowId window) const;
    // Who a window belongs to in the user's eyes, which may be another than its maker.
    int windowProcessId(WindowId window) const;
    std::string windowImagePath(WindowId window) const;
    // The windows that a task switcher shows, and those of the system's own apps.
    std::vector<WindowId> taskWindows() const;
    WindowId taskWindowOfProcess(int process) const;  // 0: none
    std::vector<int> shellProcessIds() const;

    // What the machine plays, relayed by the device that captures.
    signals::signal<int64_t, std::shared_ptr<std::vector<char>>> eventSoundData;
    signals::signal<> eventSoundFailed;
    signals::signal<> eventSoundStopped;

private:
    ev::ContextInterface* const m_context;
};

std::unique_ptr<Desktop> createDesktopWin(ev::ContextInterface* context = nullptr);

Rectangle toRectangle(const host::Rect& rect);

// Whether the calling thread is on the desktop that the user sees, and can capture it.
bool isInputDesktop();
bool switchToInputDesktop();

}  // namespace nspw
