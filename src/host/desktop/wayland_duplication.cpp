/*
 * Turns the stream of a GNOME monitor into frames with a list of changed areas.
 * duplicateOnWayland() finds the monitor and waits for its first picture; after that, next() looks
 * at the stream, and take() compares what it shows with the copy kept in m_picture. A frame
 * carries this copy only when rows differ, and otherwise just news of the pointer.
 */
#include "host/desktop/wayland_duplication.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/desktop/gnome_cast.h"
#include "host/desktop/gnome_monitors.h"
#include "host/desktop/kde_screen.h"
#include "host/desktop/row_scaler.h"

namespace host {

namespace {

using namespace std::chrono_literals;

class GnomeOutput : public DuplicatedOutput {
public:
    GnomeOutput(std::string connector, const Rect& area)
        : m_cast(std::move(connector)),
          m_picture(std::make_shared<Texture>(area.width, area.height, Texture::Bgra)) {}

    // None when frames will come.
    ErrorCode open() {
        // Goes into a local and not into m_last, so that next() still finds this first picture
        // new.
        GnomeCast::Look first;
        return m_cast.look(first, GnomeCast::firstPicture, [](const auto&, const auto&) {});
    }

    int format() const override { return Texture::Bgra; }
    bool canConvert() const override { return true; }
    Result<DisplayFrame> next(std::chrono::milliseconds limit) override;

private:
    void take(const VideoStream::Picture& shown);

    GnomeCast m_cast;
    GnomeCast::Look m_last;
    // Handed out with the frames, not copied for them: the next call of next() may write into it
    // again.
    const std::shared_ptr<Texture> m_picture;
    int m_shownWidth = 0;
    int m_shownHeight = 0;
    std::vector<Rect> m_changed;
    uint64_t m_cursor = 0;
    DisplayFrame m_pointer;
};

Result<DisplayFrame> GnomeOutput::next(std::chrono::milliseconds limit) {
    const GnomeCast::Look before = m_last;
    bool isLost = false;
    const ErrorCode error = m_cast.look(m_last, limit, [&](const auto& shown, const auto& pointer) {
        if (shown.number != before.picture)
            take(shown);
        isLost = shown.width != m_shownWidth || shown.height != m_shownHeight;
        m_pointer.hasPointerShape = std::exchange(m_cursor, pointer.cursor.id) != m_cursor;
    });
    // Nothing new within the limit is no loss. Other errors, and a size that differs from the
    // first picture's, end this output with accessLost.
    if (error == Error::TimedOut)
        return Failure{error};
    if (error || isLost)
        return Failure{Duplication::accessLost};
    m_pointer.lastPointerUpdate += m_last.pointer != before.pointer;
    DisplayFrame frame = m_pointer;
    // Leaves the list empty, so that the next frame tells only of its own changes.
    frame.changed = std::exchange(m_changed, {});
    frame.texture = frame.changed.empty() ? nullptr : m_picture;
    if (!frame.texture && m_last.pointer == before.pointer)
        return Failure{Error::TimedOut};  // the desktop has drawn the same once more
    return frame;
}

// The desktop doesn't tell what has changed, and compared is quicker than sent.
void GnomeOutput::take(const VideoStream::Picture& shown) {
    Texture& to = *m_picture;
    // The first picture counts as changed all over, even where it equals the fresh texture.
    if (!m_shownWidth) {
        m_shownWidth = shown.width;
        m_shownHeight = shown.height;
        m_changed = {{0, 0, to.width, to.height}};
    }
    const auto rowOf = [&](int y) { return shown.rows + ptrdiff_t(y) * shown.stride; };
    // The stream may have another size than the area. Scaled rows can't be compared one to one, so
    // all of it counts as changed.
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
        // Bands less than about 16 rows apart become one. Rows 10 and 20 give a band from 10 with
        // a height of 11; as 10 + 11 + 16 is less than 40, row 40 starts another.
        if (m_changed.empty() || m_changed.back().y + m_changed.back().height + near < y)
            m_changed.push_back({0, y, to.width, 0});
        Rect& band = m_changed.back();
        band.height = std::max(band.height, y + 1 - band.y);
    }
}

}  // namespace

// Failure and null differ: NotFound where KDE makes only single pictures, null where no GNOME
// monitor has that name or PipeWire is missing, and the error of open() where the stream doesn't
// start.
Result<std::unique_ptr<DuplicatedOutput>> duplicateOnWayland(const DisplayOutput& output) {
    SessionBus bus;
    const auto monitors = gnomeMonitors(bus);
    // It only makes single pictures, which the screen has.
    if (monitors.empty() && canCopyKde(bus))
        return Failure{Error::NotFound};
    const auto monitor = std::ranges::find_if(
        monitors, [&](const auto& each) { return each.display.name == output.name; });
    if (monitor == monitors.end() || !VideoStream::isAvailable())
        return std::unique_ptr<DuplicatedOutput>();
    auto duplicated = std::make_unique<GnomeOutput>(monitor->connector, output.area);
    if (const ErrorCode error = duplicated->open())
        return Failure{error};
    return std::unique_ptr<DuplicatedOutput>(std::move(duplicated));
}

}  // namespace host
