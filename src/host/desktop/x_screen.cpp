#include "host/desktop/x_screen.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <xcb/randr.h>
#include <xcb/shape.h>
#include <xcb/xfixes.h>

#include <utf8.h>
#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <ranges>
#include <span>
#include <thread>

#include "host/descriptor.h"
#include "host/desktop/row_scaler.h"
#include "host/desktop/x11.h"
#include "host/desktop/x_pixels.h"
#include "text/strings.h"

namespace host {

namespace {

using namespace std::chrono_literals;
using x11::Owned;

// Calls back from a connection of its own, as events come to the one that asked for them.
class DisplayWatch {
public:
    explicit DisplayWatch(std::function<void()> call)
        : m_call(std::move(call)), m_thread([this] { watch(); }) {}
    ~DisplayWatch() {
        eventfd_write(m_end.get(), 1);
        m_thread.join();
    }
    DisplayWatch(const DisplayWatch&) = delete;
    DisplayWatch& operator=(const DisplayWatch&) = delete;

private:
    // With a server come and go its displays.
    void watch() const {
        x11::Server server;
        for (bool isFirst = true; !isOver(isFirst ? 0ms : 2000ms); isFirst = false) {
            if (!server.open())
                continue;
            if (!isFirst)
                m_call();
            watch(server);
            if (!isOver(0ms))
                m_call();
        }
    }

    // Until the server has gone, or this watch has ended.
    void watch(const x11::Server& server) const {
        xcb_connection_t* const connection = server.connection();
        const auto* randr = server.extension(xcb_randr_id);
        if (randr)
            xcb_randr_select_input(connection, server.root(), XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE);
        // All that the server tells when a monitor is split or joined.
        const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        xcb_change_window_attributes(connection, server.root(), XCB_CW_EVENT_MASK, &events);
        xcb_flush(connection);
        std::array<pollfd, 2> sources = {pollfd{m_end.get(), POLLIN, 0},
                                         {xcb_get_file_descriptor(connection), POLLIN, 0}};
        while (!sources[0].revents && !xcb_connection_has_error(connection)) {
            bool isChanged = false;
            while (const Owned<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
                const int type = event->response_type & 0x7F;
                isChanged |= type == XCB_CONFIGURE_NOTIFY ||
                             (randr && type == randr->first_event + XCB_RANDR_SCREEN_CHANGE_NOTIFY);
            }
            if (isChanged)
                m_call();
            poll(sources.data(), sources.size(), -1);
        }
    }

    bool isOver(std::chrono::milliseconds wait) const {
        pollfd end{m_end.get(), POLLIN, 0};
        return poll(&end, 1, int(wait.count())) > 0;
    }

    const std::function<void()> m_call;
    const Descriptor m_end{eventfd(0, EFD_CLOEXEC)};
    std::thread m_thread;
};

class XScreen : public Screen {
public:
    std::vector<Display> displays() override;
    std::pair<int, ErrorCode> probe() override;
    PixelBits pixelBits() override {
        const std::lock_guard lock(m_mutex);
        return m_server.open() ? x11::PixelLayout(m_server).bits() : PixelBits();
    }
    ErrorCode grab(const Rect& from, const Pixels& to, bool smooth) override;
    Result<Cursor> cursor(int frame) override;
    Result<std::pair<int, int>> pointer() override;
    std::vector<Window> windows() override;
    std::optional<Window> window(uint64_t id) override;
    uint64_t foregroundWindow() override;
    Picture icon(uint64_t window) override;
    std::shared_ptr<void> onDisplaysChanged(std::function<void()> call) override {
        return std::make_shared<DisplayWatch>(std::move(call));
    }

private:
    // What a property holds, up to a size in bytes, if it has that type.
    template <class Item>
    std::vector<Item> property(xcb_window_t window, const char* name, uint32_t limit = 1 << 16,
                               xcb_atom_t type = XCB_ATOM_ANY);
    uint32_t number(xcb_window_t window, const char* name, uint32_t fallback);
    std::string text(xcb_window_t window, const char* name);
    std::vector<Display> monitors(const Rect& picture);
    int dpi();
    // The topmost first, as the window manager has them.
    std::vector<xcb_window_t> topLevelWindows();
    std::optional<Window> describe(xcb_window_t window);
    // Empty for a plain rectangle. The place is that of the window itself, without its frame.
    std::vector<Rect> shape(xcb_window_t window, int x, int y);

    std::mutex m_mutex;
    x11::Server m_server;
};

std::vector<Display> XScreen::displays() {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return {};
    // As it is now: the server's greeting only tells what it was then.
    const auto root = m_server.reply<xcb_get_geometry_reply_t>(
        xcb_get_geometry(m_server.connection(), m_server.root()));
    if (!root)
        return {};
    const Rect picture{0, 0, root->width, root->height};
    std::vector<Display> displays = monitors(picture);
    if (displays.empty())
        displays.push_back({.area = picture, .primary = true});
    if (std::ranges::none_of(displays, &Display::primary))
        displays.front().primary = true;
    const int allDpi = dpi();
    for (size_t i = 0; i < displays.size(); ++i) {
        displays[i].name = R"(\\.\DISPLAY)" + std::to_string(i + 1);
        displays[i].dpi = allDpi;
    }
    return displays;
}

// They may reach beyond the picture. The server has the primary one first; their names put them
// into an order that lasts.
std::vector<Display> XScreen::monitors(const Rect& picture) {
    if (!m_server.extension(xcb_randr_id))
        return {};
    const auto reply = m_server.reply<xcb_randr_get_monitors_reply_t>(
        xcb_randr_get_monitors(m_server.connection(), m_server.root(), true));
    if (!reply)
        return {};
    std::map<xcb_atom_t, Display> monitors;
    size_t size = 0;
    for (auto monitor = xcb_randr_get_monitors_monitors_iterator(reply.get()); monitor.rem;
         xcb_randr_monitor_info_next(&monitor)) {
        const auto& info = *monitor.data;
        if (!x11::holds(*reply, size += sizeof info) ||
            !x11::holds(*reply, size += info.nOutput * sizeof(xcb_randr_output_t)))
            break;
        const Rect area = Rect{info.x, info.y, info.width, info.height}.intersect(picture);
        if (!area.isEmpty())
            monitors[info.name] = {
                .area = area, .monitors = info.nOutput, .primary = bool(info.primary)};
    }
    std::vector<Display> displays;
    std::ranges::copy(std::views::values(monitors), std::back_inserter(displays));
    return displays;
}

int XScreen::dpi() {
    for (const std::string& line : splitAny(text(m_server.root(), "RESOURCE_MANAGER"), "\n")) {
        constexpr std::string_view key = "Xft.dpi:";
        if (line.starts_with(key))
            return std::clamp(stringToInt(std::string_view(line).substr(key.size())), 24, 960);
    }
    return 96;
}

std::pair<int, ErrorCode> XScreen::probe() {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return {1, m_server.isBusy() ? Error::TimedOut : Error::BadHandle};
    const x11::PixelLayout layout(m_server);
    if (!layout.hasWholeBytes())
        return {5, Error::Failed};
    return {layout.hasColours() ? 0 : 6, Error::None};
}

ErrorCode XScreen::grab(const Rect& from, const Pixels& to, bool smooth) {
    const std::lock_guard lock(m_mutex);
    if (const auto forced = forcedFailure("screen.grab"))
        return *forced;
    if (from.isEmpty())
        return Error::BadParameter;
    if (!m_server.open())
        return Error::BadHandle;

    const x11::PixelLayout layout(m_server);
    if (!layout.hasWholeBytes() || !layout.hasColours())
        return Error::Failed;

    // In bands, so that a small picture never costs the memory of a large one. The server prepares
    // the next one meanwhile.
    constexpr int bandBytes = 1 << 20;
    const int bandHeight = std::max(bandBytes / (from.width * 4), 1);
    const size_t stride = layout.stride(from.width);
    x11::RowConverter converted(layout, from.width);
    RowScaler scaler(from.width, from.height, to, smooth);
    const auto heightAt = [&](int y) { return std::min(bandHeight, from.height - y); };
    const auto ask = [&](int y) {
        return xcb_get_image(m_server.connection(), XCB_IMAGE_FORMAT_Z_PIXMAP, m_server.root(),
                             int16_t(from.x), int16_t(from.y + y), uint16_t(from.width),
                             uint16_t(heightAt(y)), ~0U);
    };
    auto next = ask(0);
    for (int y = 0; y < from.height; y += bandHeight) {
        const auto asked = next;
        if (y + bandHeight < from.height)
            next = ask(y + bandHeight);
        const int height = heightAt(y);
        ErrorCode error;
        const auto band = m_server.reply<xcb_get_image_reply_t>(asked, &error);
        if (band && size_t(xcb_get_image_data_length(band.get())) < stride * size_t(height))
            error = Error::BadData;
        if (error) {
            xcb_discard_reply(m_server.connection(), next.sequence);
            return error;
        }
        for (int row = 0; row < height; ++row)
            scaler.add(converted(xcb_get_image_data(band.get()) + size_t(row) * stride));
    }
    return Error::None;
}

// The server animates cursors by itself, so there is one frame at a time.
Result<Cursor> XScreen::cursor(int) {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return Failure{Error::BadHandle};
    if (!m_server.extension(xcb_xfixes_id))
        return Failure{Error::NotFound};
    xcb_connection_t* const connection = m_server.connection();
    // The extension answers only clients that have told their version.
    m_server.reply<xcb_xfixes_query_version_reply_t>(xcb_xfixes_query_version(connection, 4, 0));
    ErrorCode error;
    const auto image = m_server.reply<xcb_xfixes_get_cursor_image_reply_t>(
        xcb_xfixes_get_cursor_image(connection), &error);
    if (!image)
        return Failure{error};
    if (!x11::holds(*image, size_t(image->width) * image->height * 4))
        return Failure{Error::BadData};

    Cursor cursor;
    cursor.id = image->cursor_serial;
    cursor.hotX = image->xhot;
    cursor.hotY = image->yhot;
    cursor.picture = {image->width, image->height, {}};
    const uint32_t* const pixels = xcb_xfixes_get_cursor_image_cursor_image(image.get());
    std::transform(pixels, pixels + size_t(image->width) * image->height,
                   std::back_inserter(cursor.picture.pixels), plainColour);
    return cursor;
}

Result<std::pair<int, int>> XScreen::pointer() {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return Failure{Error::BadHandle};
    ErrorCode error;
    const auto pointer = m_server.reply<xcb_query_pointer_reply_t>(
        xcb_query_pointer(m_server.connection(), m_server.root()), &error);
    if (!pointer)
        return Failure{error};
    return std::pair<int, int>(pointer->root_x, pointer->root_y);
}

template <class Item>
std::vector<Item> XScreen::property(xcb_window_t window, const char* name, uint32_t limit,
                                    xcb_atom_t type) {
    const auto reply = m_server.reply<xcb_get_property_reply_t>(xcb_get_property(
        m_server.connection(), false, window, m_server.atom(name), type, 0, limit / 4));
    if (!reply || reply->format != sizeof(Item) * 8 ||
        !x11::holds(*reply, reply->value_len * sizeof(Item)))
        return {};
    const auto* const items = static_cast<const Item*>(xcb_get_property_value(reply.get()));
    return {items, items + reply->value_len};
}

uint32_t XScreen::number(xcb_window_t window, const char* name, uint32_t fallback) {
    const auto numbers = property<uint32_t>(window, name);
    return numbers.empty() ? fallback : numbers.front();
}

// The end may be missing, and any program may have written it: only what is valid counts. Old
// programs write Latin-1.
std::string XScreen::text(xcb_window_t window, const char* name) {
    const auto bytes = property<char>(window, name);
    const auto end = utf8::find_invalid(bytes.begin(), bytes.end());
    if (end == bytes.end() || property<char>(window, name, 4, XCB_ATOM_STRING).empty())
        return {bytes.begin(), end};
    std::string text;
    for (const char byte : bytes)
        utf8::append(uint8_t(byte), std::back_inserter(text));
    return text;
}

std::vector<xcb_window_t> XScreen::topLevelWindows() {
    std::vector<xcb_window_t> windows =
        property<xcb_window_t>(m_server.root(), "_NET_CLIENT_LIST_STACKING");
    if (windows.empty()) {
        const auto tree = m_server.reply<xcb_query_tree_reply_t>(
            xcb_query_tree(m_server.connection(), m_server.root()));
        if (tree && x11::holds(*tree, tree->children_len * sizeof(xcb_window_t))) {
            const xcb_window_t* const children = xcb_query_tree_children(tree.get());
            windows.assign(children, children + tree->children_len);
        }
    }
    std::ranges::reverse(windows);
    return windows;
}

std::vector<Rect> XScreen::shape(xcb_window_t window, int x, int y) {
    if (!m_server.extension(xcb_shape_id))
        return {};
    const auto extents = m_server.reply<xcb_shape_query_extents_reply_t>(
        xcb_shape_query_extents(m_server.connection(), window));
    if (!extents || !extents->bounding_shaped)
        return {};
    const auto shape = m_server.reply<xcb_shape_get_rectangles_reply_t>(
        xcb_shape_get_rectangles(m_server.connection(), window, XCB_SHAPE_SK_BOUNDING));
    if (!shape || !x11::holds(*shape, shape->rectangles_len * sizeof(xcb_rectangle_t)))
        return {};
    std::vector<Rect> parts;
    auto part = xcb_shape_get_rectangles_rectangles_iterator(shape.get());
    for (; part.rem; xcb_rectangle_next(&part))
        parts.push_back({x + part.data->x, y + part.data->y, part.data->width, part.data->height});
    return parts;
}

std::optional<Window> XScreen::describe(xcb_window_t id) {
    xcb_connection_t* const connection = m_server.connection();
    const auto attributes = m_server.reply<xcb_get_window_attributes_reply_t>(
        xcb_get_window_attributes(connection, id));
    const auto geometry =
        m_server.reply<xcb_get_geometry_reply_t>(xcb_get_geometry(connection, id));
    const auto origin = m_server.reply<xcb_translate_coordinates_reply_t>(
        xcb_translate_coordinates(connection, id, m_server.root(), 0, 0));
    if (!attributes || !geometry || !origin || attributes->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT)
        return std::nullopt;

    Window window;
    window.id = id;
    window.area = {origin->dst_x, origin->dst_y, geometry->width, geometry->height};
    const auto frame = property<uint32_t>(id, "_NET_FRAME_EXTENTS");  // left, right, top, bottom
    if (frame.size() == 4 && std::ranges::all_of(frame, [](uint32_t n) { return n < 1000; })) {
        window.area.x -= int(frame[0]);
        window.area.y -= int(frame[2]);
        window.area.width += int(frame[0] + frame[1]);
        window.area.height += int(frame[2] + frame[3]);
    }
    window.shape = shape(id, origin->dst_x, origin->dst_y);
    window.title = text(id, "_NET_WM_NAME");
    if (window.title.empty())
        window.title = text(id, "WM_NAME");
    const auto names = splitAny(text(id, "WM_CLASS"), std::string_view("\0", 1));
    if (names.size() > 1)
        window.className = names[1];
    window.process = pid_t(number(id, "_NET_WM_PID", 0));
    window.owner = number(id, "WM_TRANSIENT_FOR", 0);
    if (window.owner == m_server.root())
        window.owner = 0;
    window.opacity = uint8_t(number(id, "_NET_WM_WINDOW_OPACITY", ~0U) >> 24);

    const auto states = property<xcb_atom_t>(id, "_NET_WM_STATE");
    const auto has = [&](const char* state) {
        return std::ranges::find(states, m_server.atom(state)) != states.end();
    };
    const uint32_t type = number(id, "_NET_WM_WINDOW_TYPE", 0);
    const uint32_t desktop = number(id, "_NET_WM_DESKTOP", ~0U);
    window.minimized = has("_NET_WM_STATE_HIDDEN");
    window.cloaked =
        desktop != ~0U && desktop != number(m_server.root(), "_NET_CURRENT_DESKTOP", desktop);
    window.visible = attributes->map_state == XCB_MAP_STATE_VIEWABLE || window.minimized;
    window.tool = has("_NET_WM_STATE_SKIP_TASKBAR") ||
                  (type && type != m_server.atom("_NET_WM_WINDOW_TYPE_NORMAL") &&
                   type != m_server.atom("_NET_WM_WINDOW_TYPE_DIALOG"));
    window.shell = type && type == m_server.atom("_NET_WM_WINDOW_TYPE_DESKTOP");
    return window;
}

std::vector<Window> XScreen::windows() {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return {};
    std::vector<Window> windows;
    for (const xcb_window_t id : topLevelWindows()) {
        if (auto window = describe(id))
            windows.push_back(std::move(*window));
    }
    return windows;
}

std::optional<Window> XScreen::window(uint64_t id) {
    const std::lock_guard lock(m_mutex);
    return m_server.open() ? describe(xcb_window_t(id)) : std::nullopt;
}

uint64_t XScreen::foregroundWindow() {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return 0;
    if (const uint32_t active = number(m_server.root(), "_NET_ACTIVE_WINDOW", 0))
        return active;
    const auto focus =
        m_server.reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus(m_server.connection()));
    // 0 and 1 stand for no window and for the one below the pointer.
    return focus && focus->focus > 1 && focus->focus != m_server.root() ? focus->focus : 0;
}

// A window offers several sizes: width, height and pixels of each. Wanted is the smallest.
Picture XScreen::icon(uint64_t window) {
    const std::lock_guard lock(m_mutex);
    if (!m_server.open())
        return {};
    Picture smallest;
    const auto data = property<uint32_t>(xcb_window_t(window), "_NET_WM_ICON", 1 << 20);
    std::span<const uint32_t> rest = data;
    while (rest.size() > 2) {
        const uint64_t width = rest[0], height = rest[1];
        rest = rest.subspan(2);
        constexpr uint64_t largest = 1024;
        if (width == 0 || height == 0 || width > largest || height > largest ||
            width * height > rest.size())
            break;
        const auto pixels = rest.first(width * height);
        if (smallest.pixels.empty() || pixels.size() < smallest.pixels.size())
            smallest = {int(width), int(height), {pixels.begin(), pixels.end()}};
        rest = rest.subspan(pixels.size());
    }
    return smallest;
}

}  // namespace

std::unique_ptr<Screen> makeXScreen() {
    return std::make_unique<XScreen>();
}

}  // namespace host
