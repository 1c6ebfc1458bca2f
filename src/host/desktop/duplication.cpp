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
#include "host/desktop/wayland_duplication.h"
#include "host/desktop/x11.h"
#include "host/desktop/x_pixels.h"

namespace host {

namespace {

using namespace std::chrono_literals;

// Gives a new file its size, and shows what others write into it. Null: out of memory.
std::shared_ptr<const uint8_t> mapFile(int file, size_t size) {
    if (ftruncate(file, off_t(size)) != 0)
        return nullptr;
    void* const memory = mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED)
        return nullptr;
    return {static_cast<const uint8_t*>(memory), [=](auto) { munmap(memory, size); }};
}

// Keeps a picture of the display and copies into it what the server says has changed. What others
// do to the displays ends it, as the server's death does.
class XDuplicatedOutput : public DuplicatedOutput {
public:
    explicit XDuplicatedOutput(const Rect& area) : m_area(area) {}

    // None when frames will come.
    ErrorCode open();

    int format() const override { return Texture::Bgra; }
    bool canConvert() const override { return true; }
    Result<DisplayFrame> next(std::chrono::milliseconds limit) override;

private:
    void onEvent(const xcb_generic_event_t& event);
    void copyChanges();
    void copy(const Rect& part);  // of the whole screen
    bool followPointer();         // whether it has changed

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

    std::shared_ptr<Texture> m_picture;
    std::vector<Rect> m_changed;  // in the picture, and not told yet
    bool m_isDamaged = false;
    bool m_isLost = false;

    std::pair<int16_t, int16_t> m_pointerPlace;
    uint32_t m_pointerShape = 0;
    DisplayFrame m_pointer;
};

ErrorCode XDuplicatedOutput::open() {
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
    m_picture = std::make_shared<Texture>(m_area.width, m_area.height, Texture::Bgra);
    copy(m_area);
    return m_isLost ? Error::Failed : Error::None;
}

void XDuplicatedOutput::onEvent(const xcb_generic_event_t& event) {
    const int type = event.response_type & 0x7F;
    m_isDamaged |= type == m_damageEvent;
    m_isLost |= type == m_screenEvent;
}

Result<DisplayFrame> XDuplicatedOutput::next(std::chrono::milliseconds limit) {
    m_server.waitForEvents(m_isDamaged || !m_changed.empty() ? 0ms : limit);
    if (std::exchange(m_isDamaged, false))
        copyChanges();
    const bool hasPointerMoved = followPointer();
    if (m_isLost)
        return Failure{Duplication::accessLost};
    if (m_changed.empty() && !hasPointerMoved)
        return Failure{Error::TimedOut};
    DisplayFrame frame = m_pointer;
    frame.texture = m_changed.empty() ? nullptr : m_picture;
    frame.changed = std::exchange(m_changed, {});
    return frame;
}

// The server forgets the changes before the pixels are fetched: what happens in between is told
// again.
void XDuplicatedOutput::copyChanges() {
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

void XDuplicatedOutput::copy(const Rect& part) {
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

// Asked for, since events of every movement would pile up while nobody wants a frame.
bool XDuplicatedOutput::followPointer() {
    xcb_connection_t* const connection = m_server.connection();
    const auto asked = xcb_query_pointer(connection, m_server.root());
    const auto askedShape = xcb_xfixes_get_cursor_image(connection);
    const auto pointer = reply<xcb_query_pointer_reply_t>(asked);
    const auto image = m_server.reply<xcb_xfixes_get_cursor_image_reply_t>(askedShape);
    if (!pointer)
        return false;
    const std::pair place(pointer->root_x, pointer->root_y);
    const uint32_t shape = image ? image->cursor_serial : 0;  // there may be none
    const bool isElsewhere = std::exchange(m_pointerPlace, place) != place;
    m_pointer.hasPointerShape = std::exchange(m_pointerShape, shape) != shape;
    const bool hasChanged = isElsewhere || m_pointer.hasPointerShape;
    m_pointer.lastPointerUpdate += hasChanged;
    return hasChanged;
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
                                                        GraphicsDevice&) override {
        if (getenv("WAYLAND_DISPLAY")) {
            auto onWayland = duplicateOnWayland(output);
            if (!onWayland || *onWayland)
                return onWayland;
        }
        auto duplicated = std::make_unique<XDuplicatedOutput>(output.area);
        if (const ErrorCode error = duplicated->open())
            return Failure{error};
        return std::unique_ptr<DuplicatedOutput>(std::move(duplicated));
    }

private:
    const std::shared_ptr<GraphicsDevice> m_device = std::make_shared<GraphicsDevice>();
};

}  // namespace

std::shared_ptr<Duplication> makeDuplication() {
    return std::make_shared<ScreenDuplication>();
}

}  // namespace host
