#include <algorithm>

#include "capture/desktop.h"
#include "host/files.h"
#include "platform/environment.h"
#include "platform/shexec.h"
#include "text/strings.h"
#include "text/utf.h"

namespace nspw {

namespace {

using host::Window;
using WindowId = Desktop::WindowId;

bool isShown(const Window& window) {
    const bool isTransparent = window.opacity <= 1;
    const bool isCloaked = window.cloaked && CEnvironment::IsOSAtLeast(CEnvironment::Windows8,
                                                                       CEnvironment::GetOSType());
    return window.visible && window.area.width > 0 && window.area.height > 0 && !isTransparent &&
           !isCloaked;
}

// The windows of one moment, and what follows from how they belong together.
class Windows {
public:
    const std::vector<Window>& all() const { return m_all; }

    const Window* find(WindowId id) const {
        return first([id](const Window& window) { return window.id == id; });
    }
    int processOf(const Window& window) const;
    int shellProcess() const;
    bool isTask(const Window& window) const;

private:
    template <class Predicate>
    const Window* first(Predicate predicate) const {
        const auto found = std::ranges::find_if(m_all, predicate);
        return found == m_all.end() ? nullptr : &*found;
    }
    const Window* ownedBy(const Window& owner, std::string_view className) const {
        return first([&](const Window& window) {
            return window.owner == owner.id && window.className == className;
        });
    }

    const std::vector<Window> m_all = host::screen().windows();
};

int Windows::shellProcess() const {
    const Window* shell = first([](const Window& window) { return window.shell; });
    if (!shell)
        shell = first([](const Window& window) { return window.className == "Shell_TrayWnd"; });
    return shell ? shell->process : 0;
}

int Windows::processOf(const Window& window) const {
    if (!CEnvironment::IsOSAtLeast(CEnvironment::Windows10, CEnvironment::GetOSType()))
        return window.process;
    // The system frames its own kind of apps. Only the windows for input below the frame are made
    // by the app itself.
    if (window.className == "ApplicationFrameWindow") {
        const Window* const input = ownedBy(window, "IME");
        const Window* const app = input ? ownedBy(*input, "MSCTFIME UI") : nullptr;
        return app ? app->process : window.process;
    }
    const bool isStartMenu =
        window.className == "StartMenuSizingFrame" ||
        (window.className == "Windows.UI.Core.CoreWindow" && window.title == "Start");
    return isStartMenu ? shellProcess() : window.process;
}

// The owner of all stands for its dialogs, unless the one used last is hidden.
bool Windows::isTask(const Window& window) const {
    if (!isShown(window))
        return false;
    // Any program may say whom its windows belong to, also in a circle.
    size_t steps = m_all.size();
    const Window* last = &window;
    while (const Window* const owner = steps-- ? find(last->owner) : nullptr)
        last = owner;
    for (steps = m_all.size(); steps > 0; --steps) {
        const Window* const popup = find(last->lastActivePopup);
        if (!popup || popup == last || isShown(*popup) || popup->appWindow)
            break;
        last = popup;
    }
    return last->id == window.id && !window.tool;
}

}  // namespace

// As much of it as fits into a title bar: other programs may answer anything.
std::string Desktop::windowTitle(WindowId id) const {
    constexpr size_t longest = 254;
    const auto window = host::screen().window(id);
    std::u16string title = toWide(window ? window->title : "");
    title.resize(std::min({title.size(), title.find(u'\0'), longest}));
    const bool isCutInside = !title.empty() && (title.back() & 0xFC00) == 0xD800;
    return toUtf8(std::u16string_view(title).substr(0, title.size() - isCutInside));
}

Rectangle Desktop::windowRect(WindowId id) const {
    const auto window = host::screen().window(id);
    return window ? toRectangle(window->area) : Rectangle();
}

Region Desktop::windowRegion(WindowId id) const {
    const auto window = host::screen().window(id);
    if (!window)
        return {};
    Region region;
    for (const host::Rect& part : window->shape)
        region.unite(toRectangle(part));
    return region.isEmpty() ? Region(toRectangle(window->area)) : region;
}

WindowId Desktop::foregroundWindow() const {
    return host::screen().foregroundWindow();
}

bool Desktop::isWindow(WindowId id) const {
    return host::screen().window(id).has_value();
}

bool Desktop::isWindowShown(WindowId id) const {
    const auto window = host::screen().window(id);
    return window && isShown(*window);
}

bool Desktop::isWindowMinimized(WindowId id) const {
    const auto window = host::screen().window(id);
    return window && window->minimized;
}

host::Picture Desktop::windowIcon(WindowId id) const {
    return host::screen().icon(id);
}

int Desktop::windowProcessId(WindowId id) const {
    const Windows windows;
    const Window* const window = windows.find(id);
    return window ? windows.processOf(*window) : 0;
}

std::string Desktop::windowImagePath(WindowId id) const {
    const int process = windowProcessId(id);
    return process ? getProcessImagePath(process) : "";
}

// A visible app of the system's own kind is there twice: by its frame, and as a task.
std::vector<WindowId> Desktop::taskWindows() const {
    const Windows windows;
    std::vector<WindowId> tasks;
    if (CEnvironment::IsOSAtLeast(CEnvironment::Windows10, CEnvironment::GetOSType())) {
        for (const Window& window : windows.all()) {
            if (window.className == "ApplicationFrameWindow" &&
                windows.processOf(window) != windows.shellProcess())
                tasks.push_back(window.id);
        }
    }
    for (const Window& window : windows.all()) {
        if (windows.isTask(window))
            tasks.push_back(window.id);
    }
    return tasks;
}

WindowId Desktop::taskWindowOfProcess(int process) const {
    const Windows windows;
    WindowId lowest = 0;
    for (const Window& window : windows.all()) {
        if (windows.isTask(window) && windows.processOf(window) == process)
            lowest = window.id;
    }
    return lowest;
}

std::vector<int> Desktop::shellProcessIds() const {
    std::vector<int> ids = {Windows().shellProcess()};
    if (!CEnvironment::IsOSAtLeast(CEnvironment::Windows10, CEnvironment::GetOSType()))
        return ids;
    const std::string system = toLower(host::folder(host::Folder::Configuration));
    for (const int process : listProcesses()) {
        const std::string path = toLower(getProcessImagePath(process));
        if (path.starts_with(system) &&
            (path.ends_with("/searchapp.exe") || path.ends_with("/searchhost.exe")))
            ids.push_back(process);
    }
    return ids;
}

}  // namespace nspw
