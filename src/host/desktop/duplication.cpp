#include <sys/mman.h>
#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/descriptor.h"
#include "host/desktop/duplication.h"
#include "host/desktop/gnome_cast.h"
#include "host/desktop/gnome_monitors.h"
#include "host/desktop/kde_screen.h"
#include "host/desktop/row_scaler.h"
#include "host/desktop/x11.h"
#include "host/desktop/x_pixels.h"

namespace host {

namespace {

using namespace std::chrono_literals;

// Keeps a picture of the display, and what has changed in it since the last frame.
class CopiedOutput : public DuplicatedOutput {
public:
    explicit CopiedOutput(const Rect& area)
        : m_picture(std::make_shared<Texture>(area.width, area.height, Texture::Bgra)) {}

    virtual ErrorCode open() = 0;  // None when frames will come

    int format() const override { return Texture::Bgra; }
    bool canConvert() const override { return true; }

protected:
    // TimedOut: nothing has changed.
    Result<DisplayFrame> takeFrame(bool hasPointerMoved, uint64_t pointerShape);

    const std::shared_ptr<Texture> m_picture;
    std::vector<Rect> m_changed;

private:
    int64_t m_pointerUpdates = 0;
    uint64_t m_pointerShape = 0;
};

Result<DisplayFrame> CopiedOutput::takeFrame(bool hasPointerMoved, uint64_t pointerShape) {
    const bool hasPointerShape = std::exchange(m_pointerShape, pointerShape) != pointerShape;
    const bool hasPointerChanged = hasPointerMoved || hasPointerShape;
    if (m_changed.empty() && !hasPointerChanged)
        return Failure{Error::TimedOut};
    m_pointerUpdates += hasPointerChanged;
    return DisplayFrame{.texture = m_changed.empty() ? nullptr : m_picture,
                        .lastPointerUpdate = m_pointerUpdates,
                        .hasPointerShape = hasPointerShape,
                        .changed = std::exchange(m_changed, {})};
}

// Gives a new file its size, and shows what others write into it. Null: out of memory.
std::shared_ptr<const uint8_t> mapFile(int file, size_t size) {
    if (ftruncate(file, off_t(size)) != 0)
        return nullptr;
    void* const memory = mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED)
        return nullptr;
    return {static_cast<const uint8_t*>(memory), [=](auto) { munmap(memory, size); }};
}

// Copies what the server says has changed. What others do to the displays ends it, as the server's
// death does.
class XOutput : public CopiedOutput {
public:
    explicit XOutput(const Rect& area) : CopiedOutput(area), m_area(area) {}

    ErrorCode open() override;
    Result<DisplayFrame> next(std::chrono::milliseconds limit) override;

private:
    void onEvent(const xcb_generic_event_t& event);
    void copyChanges();
    void copy(const Rect& part);  // of the whole screen

    // Without a reply nothing holds any more that was asked for before.
    template <class Reply, class Cookie>
    x11::Owned<Reply> reply(Cookie request) {
        auto reply = m_server.reply<Reply>(request);
        m_isLost |= !reply;
        return reply;
    }

    const Rect m_area;
    x11::Server m_server{[this](const auto& event) { onEvent(event); }};
    int m_damageEvent = 0;
    int m_screenEvent = 0;
    std::optional<x11::PixelLayout> m_layout;
    std::shared_ptr<const uint8_t> m_memory;  // that the server writes into
    xcb_shm_seg_t m_segment = XCB_NONE;
    xcb_damage_damage_t m_damage = XCB_NONE;
    xcb_xfixes_region_t m_damaged = XCB_NONE;
    bool m_isDamaged = false;
    bool m_isLost = false;
    std::pair<int16_t, int16_t> m_pointerPlace;
};

ErrorCode XOutput::open() {
    if (!m_server.open())
        return Error::BadHandle;
    for (auto* extension : {&xcb_damage_id, &xcb_randr_id, &xcb_shm_id, &xcb_xfixes_id}) {
        if (!m_server.extension(*extension))
            return Error::NotFound;
    }
    m_damageEvent = m_server.extension(xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
    m_screenEvent = m_server.extension(xcb_randr_id)->first_event + XCB_RANDR_SCREEN_CHANGE_NOTIFY;
    // The extensions serve only clients that have told their version.
    xcb_connection_t* const connection = m_server.connection();
    reply<xcb_damage_query_version_reply_t>(xcb_damage_query_version(connection, 1, 1));
    reply<xcb_xfixes_query_version_reply_t>(xcb_xfixes_query_version(connection, 4, 0));
    const auto sharing = reply<xcb_shm_query_version_reply_t>(xcb_shm_query_version(connection));
    if (m_isLost || sharing->minor_version < 2)
        return Error::NotFound;
    m_layout.emplace(m_server);
    if (!m_layout->hasWholeBytes() || !m_layout->hasColours())
        return Error::Failed;
    Descriptor file(memfd_create("frame", MFD_CLOEXEC));
    m_memory = mapFile(file.get(), m_layout->stride(m_area.width) * size_t(m_area.height));
    if (!m_memory)
        return Error::OutOfMemory;

    m_segment = xcb_generate_id(connection);
    m_damage = xcb_generate_id(connection);
    m_damaged = xcb_generate_id(connection);
    xcb_shm_attach_fd(connection, m_segment, file.release(), false);
    xcb_xfixes_create_region(connection, m_damaged, 0, nullptr);
    xcb_randr_select_input(connection, m_server.root(), XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE);
    xcb_damage_create(connection, m_damage, m_server.root(), XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    copy(m_area);
    return m_isLost ? Error::Failed : Error::None;
}

void XOutput::onEvent(const xcb_generic_event_t& event) {
    const int type = event.response_type & 0x7F;
    m_isDamaged |= type == m_damageEvent;
    m_isLost |= type == m_screenEvent;
}

Result<DisplayFrame> XOutput::next(std::chrono::milliseconds limit) {
    m_server.waitForEvents(m_isDamaged || !m_changed.empty() ? 0ms : limit);
    if (std::exchange(m_isDamaged, false))
        copyChanges();
    // Asked for, since events of every movement would pile up while nobody wants a frame.
    const auto askedPlace = xcb_query_pointer(m_server.connection(), m_server.root());
    const auto askedShape = xcb_xfixes_get_cursor_image(m_server.connection());
    const auto pointer = reply<xcb_query_pointer_reply_t>(askedPlace);
    const auto image = m_server.reply<xcb_xfixes_get_cursor_image_reply_t>(askedShape);
    if (m_isLost)
        return Failure{Duplication::accessLost};
    const std::pair place(pointer->root_x, pointer->root_y);
    const bool hasMoved = std::exchange(m_pointerPlace, place) != place;
    return takeFrame(hasMoved, image ? image->cursor_serial : 0);  // there may be none
}

// The server forgets the changes before the pixels are fetched: what happens in between is told
// again.
void XOutput::copyChanges() {
    xcb_connection_t* const connection = m_server.connection();
    xcb_damage_subtract(connection, m_damage, XCB_NONE, m_damaged);
    const auto region =
        reply<xcb_xfixes_fetch_region_reply_t>(xcb_xfixes_fetch_region(connection, m_damaged));
    if (!region)
        return;
    // Each copy has to wait for the server, so many small ones take longer than a large one.
    constexpr size_t most = 8;
    const xcb_rectangle_t* parts = xcb_xfixes_fetch_region_rectangles(region.get());
    size_t count = size_t(xcb_xfixes_fetch_region_rectangles_length(region.get()));
    if (count > most || !x11::holds(*region, count * sizeof *parts)) {
        parts = &region->extents;
        count = 1;
    }
    std::for_each_n(parts, count, [this](const xcb_rectangle_t& part) {
        const Rect shown = m_area.intersect({part.x, part.y, part.width, part.height});
        if (!shown.isEmpty())
            copy(shown);
    });
}

void XOutput::copy(const Rect& part) {
    const auto copied = reply<xcb_shm_get_image_reply_t>(xcb_shm_get_image(
        m_server.connection(), m_server.root(), int16_t(part.x), int16_t(part.y),
        uint16_t(part.width), uint16_t(part.height), ~0U, XCB_IMAGE_FORMAT_Z_PIXMAP, m_segment, 0));
    if (!copied)
        return;
    const Rect place{part.x - m_area.x, part.y - m_area.y, part.width, part.height};
    const size_t stride = m_layout->stride(part.width);
    x11::RowConverter converted(*m_layout, part.width);
    const uint8_t* from = m_memory.get();
    uint8_t* to = m_picture->bytes.data() + place.y * m_picture->stride() + place.x * 4;
    for (int row = 0; row < place.height; ++row, from += stride, to += m_picture->stride())
        std::memcpy(to, converted(from), size_t(place.width) * 4);
    m_changed.push_back(place);
}

class GnomeOutput : public CopiedOutput {
public:
    GnomeOutput(std::string connector, const Rect& area)
        : CopiedOutput(area), m_cast(std::move(connector)) {}

    ErrorCode open() override {
        GnomeCast::Look first;
        return m_cast.look(first, GnomeCast::firstPicture, [](const auto&, const auto&) {});
    }
    Result<DisplayFrame> next(std::chrono::milliseconds limit) override;

private:
    void take(const VideoStream::Picture& shown);

    GnomeCast m_cast;
    GnomeCast::Look m_last;
    int m_shownWidth = 0;
    int m_shownHeight = 0;
};

Result<DisplayFrame> GnomeOutput::next(std::chrono::milliseconds limit) {
    const GnomeCast::Look before = m_last;
    bool isLost = false;
    uint64_t shape = 0;
    const ErrorCode error = m_cast.look(m_last, limit, [&](const auto& shown, const auto& pointer) {
        if (shown.number != before.picture)
            take(shown);
        isLost = shown.width != m_shownWidth || shown.height != m_shownHeight;
        shape = pointer.cursor.id;
    });
    if (error == Error::TimedOut)
        return Failure{error};
    if (error || isLost)
        return Failure{Duplication::accessLost};
    return takeFrame(m_last.pointer != before.pointer, shape);
}

// The desktop doesn't tell what has changed, and compared is quicker than sent.
void GnomeOutput::take(const VideoStream::Picture& shown) {
    Texture& to = *m_picture;
    if (!m_shownWidth) {
        m_shownWidth = shown.width;
        m_shownHeight = shown.height;
        m_changed = {{0, 0, to.width, to.height}};
    }
    const auto rowOf = [&](int y) { return shown.rows + ptrdiff_t(y) * shown.stride; };
    if (shown.width != to.width || shown.height != to.height) {
        RowScaler scaler(shown.width, shown.height,
                         {to.bytes.data(), to.width, to.height, to.stride()}, true);
        for (int y = 0; y < shown.height; ++y)
            scaler.add(rowOf(y));
        m_changed = {{0, 0, to.width, to.height}};
        return;
    }
    constexpr int near = 16;
    for (int y = 0; y < to.height; ++y) {
        uint8_t* const row = &to.bytes[size_t(y) * size_t(to.stride())];
        if (std::memcmp(row, rowOf(y), size_t(to.stride())) == 0)
            continue;
        std::memcpy(row, rowOf(y), size_t(to.stride()));
        if (m_changed.empty() || m_changed.back().y + m_changed.back().height + near < y)
            m_changed.push_back({0, y, to.width, 0});
        Rect& band = m_changed.back();
        band.height = std::max(band.height, y + 1 - band.y);
    }
}

class ScreenDuplication : public Duplication {
public:
    // The server has turned their pictures already.
    Result<std::vector<DisplayOutput>> outputs() override {
        std::vector<DisplayOutput> outputs;
        for (const Display& display : screen().displays())
            outputs.push_back(
                {.name = display.name, .area = display.area, .monitors = display.monitors});
        return outputs;
    }
    Result<std::shared_ptr<GraphicsDevice>> device(int) override { return m_device; }
    Result<std::unique_ptr<DuplicatedOutput>> duplicate(const DisplayOutput& output,
                                                        GraphicsDevice&) override;

private:
    const std::shared_ptr<GraphicsDevice> m_device = std::make_shared<GraphicsDevice>();
};

Result<std::unique_ptr<DuplicatedOutput>> ScreenDuplication::duplicate(const DisplayOutput& output,
                                                                       GraphicsDevice&) {
    std::unique_ptr<CopiedOutput> copied;
    if (getenv("WAYLAND_DISPLAY")) {
        SessionBus bus;
        const auto monitors = gnomeMonitors(bus);
        // KDE only makes single pictures, which the screen has.
        if (monitors.empty() && canCopyKde(bus))
            return Failure{Error::NotFound};
        const auto monitor = std::ranges::find_if(
            monitors, [&](const auto& each) { return each.display.name == output.name; });
        if (monitor != monitors.end() && VideoStream::isAvailable())
            copied = std::make_unique<GnomeOutput>(monitor->connector, output.area);
    }
    if (!copied)
        copied = std::make_unique<XOutput>(output.area);
    if (const ErrorCode error = copied->open())
        return Failure{error};
    return std::unique_ptr<DuplicatedOutput>(std::move(copied));
}

}  // namespace

std::shared_ptr<Duplication> makeDuplication() {
    return std::make_shared<ScreenDuplication>();
}

}  // namespace host
