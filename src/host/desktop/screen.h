#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/error.h"

// What a user sees: displays, their pixels, the pointer and the windows.
namespace host {

struct Rect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    bool isEmpty() const { return width <= 0 || height <= 0; }
    Rect intersect(const Rect& other) const;  // what both cover, maybe nothing

    bool operator==(const Rect&) const = default;
};

struct Display {
    std::string name = {};  // "\\.\DISPLAY1"
    Rect area = {};
    int dpi = 96;
    int monitors = 1;  // that show it; 0: nobody can see it
    bool primary = false;
};

// A picture to fill, with the bytes B, G, R, X for each pixel.
struct Pixels {
    uint8_t* rows;
    int width;
    int height;
    int stride;
};

// How a screen stores its own pixels.
struct PixelBits {
    int count = 32;
    uint32_t red = 0xFF0000;
    uint32_t green = 0xFF00;
    uint32_t blue = 0xFF;
};

struct Picture {
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels = {};  // 0xAARRGGBB, colours not premultiplied
};

// That of a picture whose colours are multiplied with alpha, as those of cursors mostly are.
uint32_t plainColour(uint32_t multiplied);

struct Cursor {
    uint64_t id = 0;  // of this picture; each frame of an animated cursor has one of its own
    int frames = 1;
    Picture picture = {};
    // For cursors without alpha: where the screen shows through. A colour other than black there
    // inverts the screen.
    std::vector<bool> mask = {};
    int hotX = 0;
    int hotY = 0;
};

struct Window {
    uint64_t id = 0;
    Rect area = {};
    std::string className = {};
    std::string title = {};
    pid_t process = 0;
    uint64_t owner = 0;            // 0: none
    uint64_t lastActivePopup = 0;  // 0: the window itself
    std::vector<Rect> shape = {};  // on the screen; empty: the whole area
    uint8_t opacity = 255;
    bool visible = true;
    bool minimized = false;
    bool cloaked = false;    // on another virtual desktop
    bool tool = false;       // never in the task switcher
    bool appWindow = false;  // always there
    bool shell = false;      // the desktop's background
};

// Tells which displays are covered by a full-screen app of the system's own kind, or by the
// launcher, where such things exist.
class AppVisibility {
public:
    virtual ~AppVisibility() = default;

    virtual bool isAppVisible(std::string_view display) = 0;
    virtual bool isLauncherVisible() = 0;
    // Calls back on changes, on any thread, until the result is destroyed.
    virtual std::shared_ptr<void> watch(std::function<void(std::string, bool)> onApp,
                                        std::function<void(bool)> onLauncher) = 0;
};

class Screen {
public:
    virtual ~Screen() = default;

    virtual std::vector<Display> displays() = 0;
    // What keeps the screen from being copied: the failed step and its code. Steps 1 to 3 lack
    // resources, 4 and 5 can't copy, 6 has too few colours; 0 is none.
    virtual std::pair<int, ErrorCode> probe() = 0;
    virtual PixelBits pixelBits() { return {}; }
    // Fills the picture with what lies there now, stretched to its size. A smooth one has the
    // average of what falls into a pixel. After a failure the picture is worth nothing.
    virtual ErrorCode grab(const Rect& from, const Pixels& to, bool smooth) = 0;

    virtual Result<Cursor> cursor(int frame) = 0;  // NotFound: none is shown
    virtual Result<std::pair<int, int>> pointer() = 0;

    virtual std::vector<Window> windows() = 0;  // the topmost first
    // Also a window that lies in another one. Much quicker than to look through all.
    virtual std::optional<Window> window(uint64_t id) = 0;
    virtual uint64_t foregroundWindow() = 0;  // 0: none
    virtual Picture icon(uint64_t window) = 0;

    // Calls back when displays have come, gone or changed, on any thread, until the result is
    // destroyed. Don't destroy it inside the call.
    virtual std::shared_ptr<void> onDisplaysChanged(std::function<void()> call) = 0;
    virtual std::shared_ptr<AppVisibility> appVisibility() { return nullptr; }
};

// That of the X server which DISPLAY names, or of the desktop on Wayland. Without one it has no
// displays.
Screen& screen();
// For tests. Null: the real one again.
void useScreen(std::unique_ptr<Screen> other);

// What all displays lie in, some of which may be empty where they differ in size.
Rect areaOf(const std::vector<Display>& displays);
Rect desktopArea();

const Cursor& arrowCursor();

// The desktop that receives input is another one than a thread's own while the system asks the
// user for something. Every thread begins on "Default".
Result<std::string> inputDesktop();
std::string threadDesktop();
ErrorCode enterDesktop(const std::string& name);

}  // namespace host
