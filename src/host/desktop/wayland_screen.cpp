/*
 * Shows a Wayland desktop as a Screen, joined with the one of its server for X, which still
 * answers for windows and icons. Pictures and the pointer come from GNOME's streams if there are
 * monitors and PipeWire; otherwise KDE is asked for a picture, and the server for X is the last
 * resort. The public methods that use the bus, the monitors or the streams take m_mutex, and the
 * private helpers rely on that: the mutex isn't recursive, so they mustn't lock it themselves.
 */
#include "host/desktop/wayland_screen.h"

#include <cstring>
#include <map>
#include <mutex>
#include <optional>

#include "host/desktop/gnome_cast.h"
#include "host/desktop/gnome_control.h"
#include "host/desktop/gnome_monitors.h"
#include "host/desktop/kde_screen.h"
#include "host/desktop/row_scaler.h"
#include "host/desktop/x_screen.h"

namespace host {

namespace {

using namespace std::chrono_literals;

// Given to each GnomeCast that look() makes. One that has run out of it is over, and look()
// replaces it.
constexpr auto patience = 1s;

// Lays what a display shows of the part into the picture of a larger one. Its pixels may be smaller
// than those that the desktop counts in.
void copy(const VideoStream::Picture& shown, const Rect& display, const Rect& part,
          const Rect& whole, Picture& to) {
    // The part must lie within both the display and the whole, as nothing is checked here;
    // copyGnome() passes an intersection.
    for (int y = part.y; y < part.y + part.height; ++y) {
        // Scales from the desktop's units to rows of the stream: with a height of 500 shown in
        // 1000 rows, y = 100 reads row 200. The product is made in 64 bits so that it can't
        // overflow.
        const int row = int(int64_t(y - display.y) * shown.height / display.height);
        const uint8_t* const from = shown.rows + ptrdiff_t(row) * shown.stride;
        uint32_t* pixel =
            &to.pixels[size_t(y - whole.y) * size_t(to.width) + size_t(part.x - whole.x)];
        if (shown.width == display.width) {
            std::memcpy(pixel, from + ptrdiff_t(part.x - display.x) * 4, size_t(part.width) * 4);
            continue;
        }
        // Divides before it multiplies by 4, to land on the start of a pixel: 3 of 1000 in a
        // stream of 1500 is pixel 4, byte 16. The other order would give 18, in the middle of one.
        for (int x = part.x; x < part.x + part.width; ++x, ++pixel)
            std::memcpy(pixel, from + int64_t(x - display.x) * shown.width / display.width * 4, 4);
    }
}

class WaylandScreen : public Screen {
public:
    std::vector<Display> displays() override;
    std::pair<int, ErrorCode> probe() override;
    ErrorCode grab(const Rect& from, const Pixels& to, bool smooth) override;
    Result<Cursor> cursor(int frame) override;
    Result<std::pair<int, int>> pointer() override;

    std::vector<Window> windows() override { return m_x->windows(); }
    std::optional<Window> window(uint64_t id) override { return m_x->window(id); }
    uint64_t foregroundWindow() override { return m_x->foregroundWindow(); }
    Picture icon(uint64_t window) override { return m_x->icon(window); }
    std::shared_ptr<void> onDisplaysChanged(std::function<void()> call) override {
        // The server for X may hear of it before the bus tells.
        return m_x->onDisplaysChanged([this, call = std::move(call)] {
            {
                // Let go before the call, which may well ask for displays() and would then wait
                // for this lock forever.
                const std::lock_guard lock(m_mutex);
                m_haveChanged = true;
            }
            call();
        });
    }

private:
    const std::vector<GnomeMonitor>& monitors();
    // Empty when there are no GNOME monitors or no PipeWire. It calls monitors() in either case,
    // and probe() and grab() need that: they use *m_bus right after it.
    std::vector<GnomeMonitor> recordable() {
        const auto& all = monitors();
        return all.empty() || !VideoStream::isAvailable() ? std::vector<GnomeMonitor>() : all;
    }
    Result<Picture> copyGnome(const std::vector<GnomeMonitor>& monitors, const Rect& from);
    ErrorCode look(const GnomeMonitor& monitor, const GnomeCast::Viewer& viewer);
    Result<VideoStream::Pointer> findPointer(const std::vector<GnomeMonitor>& monitors);

    // Set once and never replaced, so it is used without the lock.
    const std::unique_ptr<Screen> m_x = makeXScreen();
    std::mutex m_mutex;
    std::optional<SessionBus> m_bus;
    std::vector<GnomeMonitor> m_monitors;
    bool m_haveChanged = false;                                 // since they were asked for
    std::map<std::string, std::unique_ptr<GnomeCast>> m_casts;  // by connector
};

// The desktop answers only between two pictures, so it is asked only when they have changed.
const std::vector<GnomeMonitor>& WaylandScreen::monitors() {
    // A new connection knows nothing of the old one's subscriptions, so the watch is set up again,
    // and the emptied list makes the question below be asked.
    if (!m_bus || !m_bus->takeSignals()) {  // not yet, or the user's desktop has been started anew
        m_bus.emplace();
        m_monitors.clear();
        watchGnomeMonitors(*m_bus, m_haveChanged);
    }
    // The flag is cleared before the question, so that a change which is told meanwhile isn't lost
    // but leads to another one. An empty list is asked for each time, as a desktop may come later.
    if (std::exchange(m_haveChanged, false) || m_monitors.empty())
        m_monitors = gnomeMonitors(*m_bus);
    return m_monitors;
}

std::vector<Display> WaylandScreen::displays() {
    const std::lock_guard lock(m_mutex);
    std::vector<Display> displays;
    for (const GnomeMonitor& monitor : monitors())
        displays.push_back(monitor.display);
    return displays.empty() ? m_x->displays() : displays;
}

// Gives 0 when pictures can be had and 4 when not; the 1 of the server for X goes before both.
std::pair<int, ErrorCode> WaylandScreen::probe() {
    // The windows of this program are on the server for X, whatever the desktop shows of itself.
    if (const auto x = m_x->probe(); x.first == 1)
        return x;
    const std::lock_guard lock(m_mutex);
    const bool canCopy = !recordable().empty() || canCopyKde(*m_bus);
    return {canCopy ? 0 : 4, canCopy ? Error::None : Error::NotFound};
}

ErrorCode WaylandScreen::look(const GnomeMonitor& monitor, const GnomeCast::Viewer& viewer) {
    auto& cast = m_casts[monitor.connector];
    // The map keeps a stream for each connector between calls, so that a grab needn't start one
    // each time.
    const bool isNew = !cast || cast->isOver();
    if (isNew)
        cast = std::make_unique<GnomeCast>(monitor.connector, patience);
    // Empty for each call: nothing is remembered from earlier ones, so a picture that is already
    // there will do.
    GnomeCast::Look anything;
    const ErrorCode error = cast->look(anything, GnomeCast::firstPicture, viewer);
    // The last one may have lost its patience just now.
    return error == Error::Disconnected && !isNew ? look(monitor, viewer) : error;
}

ErrorCode WaylandScreen::grab(const Rect& from, const Pixels& to, bool smooth) {
    const std::lock_guard lock(m_mutex);
    if (from.isEmpty())
        return Error::BadParameter;
    const auto all = recordable();
    if (all.empty()) {
        // KDE may count in other pixels than the server for X, so it gets the area of all X
        // displays to scale by. Only NotFound leads on to X: a refusal has to reach the caller and
        // not turn into a black picture.
        const ErrorCode error = grabKde(*m_bus, from, areaOf(m_x->displays()), to, smooth);
        return error == Error::NotFound ? m_x->grab(from, to, smooth) : error;
    }
    const auto whole = copyGnome(all, from);
    if (!whole)
        return whole.code();
    // The copy has the size of the part asked for, and only here is it brought to that of the
    // target.
    RowScaler scaler(from.width, from.height, to, smooth);
    for (int y = 0; y < from.height; ++y)
        scaler.add(
            reinterpret_cast<const uint8_t*>(&whole->pixels[size_t(y) * size_t(from.width)]));
    return Error::None;
}

// Puts the displays that lie in the part together. What lies in none is black.
Result<Picture> WaylandScreen::copyGnome(const std::vector<GnomeMonitor>& monitors,
                                         const Rect& from) {
    Picture whole{from.width, from.height,
                  std::vector<uint32_t>(size_t(from.width) * size_t(from.height))};
    for (const GnomeMonitor& monitor : monitors) {
        const Rect part = from.intersect(monitor.display.area);
        if (part.isEmpty())
            continue;
        const ErrorCode error = look(monitor, [&](const auto& picture, const auto&) {
            copy(picture, monitor.display.area, part, from, whole);
        });
        // One display that fails spoils the whole, rather than leaving a black gap that looks like
        // a picture.
        if (error)
            return Failure{error};
    }
    return whole;
}

Result<VideoStream::Pointer> WaylandScreen::findPointer(const std::vector<GnomeMonitor>& monitors) {
    // Stays if all the streams work but none shows the pointer.
    ErrorCode error = Error::NotFound;
    for (const GnomeMonitor& monitor : monitors) {
        std::optional<VideoStream::Pointer> found;
        const ErrorCode failed = look(monitor, [&](const auto& picture, const auto& pointer) {
            if (!pointer.isVisible)
                return;
            // A copy, as the stream's own pointer is valid only while the viewer runs.
            found = pointer;
            const Rect& area = monitor.display.area;
            // From pixels of the stream to the desktop's units: 500 in a picture 2000 wide, on a
            // display of 1000 that begins at 1000, is 1000 + 500 * 1000 / 2000 = 1250.
            found->x = area.x + pointer.x * area.width / picture.width;
            found->y = area.y + pointer.y * area.height / picture.height;
        });
        if (found)
            return *found;
        // Another monitor may still show the pointer, so an error counts only if none does.
        if (failed)
            error = failed;
    }
    return Failure{error};
}

Result<Cursor> WaylandScreen::cursor(int frame) {
    const std::lock_guard lock(m_mutex);
    const auto all = recordable();
    if (all.empty())
        return m_x->cursor(frame);
    auto pointer = findPointer(all);
    if (!pointer)
        return Failure{pointer.code()};
    return std::move(pointer->cursor);
}

Result<std::pair<int, int>> WaylandScreen::pointer() {
    const std::lock_guard lock(m_mutex);
    const auto all = recordable();
    if (all.empty())
        return m_x->pointer();
    const auto pointer = findPointer(all);
    // Where the desktop doesn't tell its place, at least this program knows where it has moved it.
    if (const auto moved = GnomeControl::movedSince(
            pointer ? pointer->lastChange : std::chrono::steady_clock::time_point()))
        return *moved;
    if (!pointer)
        return Failure{pointer.code()};
    return std::pair(pointer->x, pointer->y);
}

}  // namespace

// The bus isn't opened here but with the first call that needs it.
std::unique_ptr<Screen> makeWaylandScreen() {
    return std::make_unique<WaylandScreen>();
}

}  // namespace host
