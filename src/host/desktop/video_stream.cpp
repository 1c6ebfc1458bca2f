#include "host/desktop/video_stream.h"

#include <pipewire/pipewire.h>
#include <spa/param/video/format-utils.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "host/library.h"

namespace host {

namespace {

struct PipeWire : Library {
    PipeWire() : Library({"libpipewire-0.3.so.0"}) {
        if (isWhole())
            pw_init(nullptr, nullptr);
    }
    FROM_LIBRARY(pw_init);
    FROM_LIBRARY(pw_loop_new);
    FROM_LIBRARY(pw_loop_destroy);
    FROM_LIBRARY(pw_context_new);
    FROM_LIBRARY(pw_context_connect);
    FROM_LIBRARY(pw_context_destroy);
    FROM_LIBRARY(pw_properties_new);
    FROM_LIBRARY(pw_stream_new);
    FROM_LIBRARY(pw_stream_add_listener);
    FROM_LIBRARY(pw_stream_connect);
    FROM_LIBRARY(pw_stream_set_active);
    FROM_LIBRARY(pw_stream_update_params);
    FROM_LIBRARY(pw_stream_dequeue_buffer);
    FROM_LIBRARY(pw_stream_queue_buffer);
    FROM_LIBRARY(pw_stream_destroy);
};

const PipeWire& pipewire() {
    static const auto& library = *new PipeWire;
    return library;
}

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

constexpr int largestCursor = 384;

}  // namespace

// The loop goes last, as the others are on it. The context ends the connection that it has made.
struct VideoStream::Connection {
    Owned<pw_loop> loop{pipewire().pw_loop_new(nullptr), pipewire().pw_loop_destroy};
    Owned<pw_context> context{nullptr, pipewire().pw_context_destroy};
    Owned<pw_stream> stream{nullptr, pipewire().pw_stream_destroy};
    spa_hook listener = {};
};

bool VideoStream::isAvailable() {
    return pipewire().isWhole();
}

std::unique_ptr<VideoStream> VideoStream::open(uint32_t node) {
    if (!isAvailable())
        return nullptr;
    std::unique_ptr<VideoStream> stream(new VideoStream);
    return stream->connect(node) ? std::move(stream) : nullptr;
}

VideoStream::VideoStream() : m_connection(std::make_unique<Connection>()) {}

VideoStream::~VideoStream() = default;

bool VideoStream::connect(uint32_t node) {
    const PipeWire& library = pipewire();
    auto& [loop, context, stream, listener] = *m_connection;
    if (!loop)
        return false;
    context.reset(library.pw_context_new(loop.get(), nullptr, 0));
    pw_core* const core = context ? library.pw_context_connect(context.get(), nullptr, 0) : nullptr;
    if (!core)
        return false;
    stream.reset(library.pw_stream_new(
        core, "screen",
        library.pw_properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY, "Capture",
                                  PW_KEY_MEDIA_ROLE, "Screen", nullptr)));
    if (!stream)
        return false;

    static const pw_stream_events events = [] {
        static constexpr auto of = [](void* data) { return static_cast<VideoStream*>(data); };
        pw_stream_events calls = {};
        calls.version = PW_VERSION_STREAM_EVENTS;
        calls.state_changed = [](void* data, pw_stream_state old, pw_stream_state now,
                                 const char*) {
            if (now == PW_STREAM_STATE_ERROR ||
                (now == PW_STREAM_STATE_UNCONNECTED && old != PW_STREAM_STATE_UNCONNECTED))
                of(data)->m_isOver = true;
        };
        calls.param_changed = [](void* data, uint32_t id, const spa_pod* value) {
            if (id == SPA_PARAM_Format && value)
                of(data)->onFormat(value);
        };
        calls.remove_buffer = [](void* data, pw_buffer* buffer) { of(data)->onRemoved(buffer); };
        calls.process = [](void* data) { of(data)->onBuffers(); };
        return calls;
    }();
    library.pw_stream_add_listener(stream.get(), &listener, &events, this);

    std::array<uint8_t, 1024> memory;
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory.data(), uint32_t(memory.size()));
    const spa_rectangle usual{1920, 1080}, smallest{1, 1}, largest{32767, 32767};
    const spa_fraction onChange{0, 1}, quick{30, 1}, slowest{1, 1}, quickest{60, 1};
    const void* const format = spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat,      //
        SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),      //
        SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),  //
        SPA_FORMAT_VIDEO_format,
        SPA_POD_CHOICE_ENUM_Id(3, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRx,
                               SPA_VIDEO_FORMAT_BGRA),                                       //
        SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usual, &smallest, &largest),  //
        SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&onChange),                             //
        SPA_FORMAT_VIDEO_maxFramerate, SPA_POD_CHOICE_RANGE_Fraction(&quick, &slowest, &quickest));
    auto parameter = static_cast<const spa_pod*>(format);
    // Never another source in its place, which might be the user's camera.
    const auto flags = pw_stream_flags(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS |
                                       PW_STREAM_FLAG_DONT_RECONNECT);
    return library.pw_stream_connect(stream.get(), PW_DIRECTION_INPUT, node, flags, &parameter,
                                     1) >= 0;
}

bool VideoStream::run(std::chrono::milliseconds limit) {
    pw_loop* const loop = m_connection->loop.get();
    pw_loop_enter(loop);
    const int done = pw_loop_iterate(loop, int(limit.count()));
    pw_loop_leave(loop);
    return (done >= 0 || done == -EINTR) && !m_isOver;
}

void VideoStream::restart() {
    for (const bool isActive : {false, true})
        pipewire().pw_stream_set_active(m_connection->stream.get(), isActive);
}

// The desktop then lays each picture into memory, and the pointer beside it.
void VideoStream::onFormat(const spa_pod* format) {
    spa_video_info_raw info = {};
    if (spa_format_video_raw_parse(format, &info) < 0)
        return;
    m_width = int(std::min(info.size.width, 32767U));
    m_height = int(std::min(info.size.height, 32767U));
    std::array<uint8_t, 512> memory;
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory.data(), uint32_t(memory.size()));
    constexpr int cursorSize = sizeof(spa_meta_cursor) + sizeof(spa_meta_bitmap);
    std::array parameters = {
        static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,  //
            SPA_PARAM_BUFFERS_buffers, SPA_POD_CHOICE_RANGE_Int(4, 2, 16),
            SPA_PARAM_BUFFERS_dataType,
            SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemPtr | 1 << SPA_DATA_MemFd))),
        static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta,  //
            SPA_PARAM_META_type, SPA_POD_Id(SPA_META_Cursor),     //
            SPA_PARAM_META_size,
            SPA_POD_CHOICE_RANGE_Int(cursorSize + 64 * 64 * 4, cursorSize + 4,
                                     cursorSize + largestCursor * largestCursor * 4))),
    };
    pipewire().pw_stream_update_params(m_connection->stream.get(), parameters.data(),
                                       uint32_t(parameters.size()));
}

void VideoStream::onBuffers() {
    const PipeWire& library = pipewire();
    pw_stream* const stream = m_connection->stream.get();
    const std::lock_guard lock(m_mutex);
    while (pw_buffer* buffer = library.pw_stream_dequeue_buffer(stream)) {
        readPointer(*buffer->buffer, m_pointer);
        if (auto picture = pictureIn(*buffer->buffer, m_width, m_height)) {
            picture->number = m_picture.number + 1;
            m_picture = *picture;
            std::swap(buffer, m_shown);
        }
        if (buffer)
            library.pw_stream_queue_buffer(stream, buffer);
    }
}

void VideoStream::onRemoved(const pw_buffer* buffer) {
    const std::lock_guard lock(m_mutex);
    if (buffer != m_shown)
        return;
    m_shown = nullptr;
    m_picture.rows = nullptr;
}

std::optional<VideoStream::Picture> VideoStream::pictureIn(const spa_buffer& buffer, int width,
                                                           int height) {
    if (buffer.n_datas == 0 || width <= 0 || height <= 0)
        return std::nullopt;
    const spa_data& data = buffer.datas[0];
    if (!data.data || data.chunk->size == 0 || data.chunk->flags & SPA_CHUNK_FLAG_CORRUPTED)
        return std::nullopt;
    const int64_t offset = data.chunk->offset, stride = data.chunk->stride;
    const int64_t rowBytes = int64_t(width) * 4;
    if (stride < rowBytes || offset + stride * (height - 1) + rowBytes > data.maxsize)
        return std::nullopt;
    return Picture{.rows = static_cast<const uint8_t*>(data.data) + offset,
                   .width = width,
                   .height = height,
                   .stride = int(stride)};
}

void VideoStream::readPointer(const spa_buffer& buffer, Pointer& pointer) {
    const spa_meta* const meta = spa_buffer_find_meta(&buffer, SPA_META_Cursor);
    if (!meta || meta->size < sizeof(spa_meta_cursor))
        return;
    const auto* const bytes = static_cast<const uint8_t*>(meta->data);
    spa_meta_cursor told;
    std::memcpy(&told, bytes, sizeof told);
    const bool isVisible = spa_meta_cursor_is_valid(&told);
    if (isVisible == pointer.isVisible &&
        (!isVisible || (told.position.x == pointer.x && told.position.y == pointer.y)) &&
        !told.bitmap_offset)
        return;
    ++pointer.changes;
    pointer.lastChange = std::chrono::steady_clock::now();
    pointer.isVisible = isVisible;
    if (!isVisible)
        return;
    pointer.x = told.position.x;
    pointer.y = told.position.y;

    const uint64_t bitmapAt = told.bitmap_offset;
    spa_meta_bitmap bitmap;
    if (bitmapAt < sizeof told || bitmapAt + sizeof bitmap > meta->size)
        return;
    std::memcpy(&bitmap, bytes + bitmapAt, sizeof bitmap);
    const uint64_t width = bitmap.size.width, height = bitmap.size.height;
    Cursor& cursor = pointer.cursor;
    cursor = {.id = cursor.id + 1, .hotX = told.hotspot.x, .hotY = told.hotspot.y};
    const uint64_t pixelsAt = bitmapAt + bitmap.offset;
    const bool isBlueFirst = bitmap.format == SPA_VIDEO_FORMAT_BGRA;
    if ((!isBlueFirst && bitmap.format != SPA_VIDEO_FORMAT_RGBA) || !bitmap.offset || !width ||
        !height || width > largestCursor || height > largestCursor || bitmap.stride < 0 ||
        uint64_t(bitmap.stride) < width * 4 ||
        pixelsAt + uint64_t(bitmap.stride) * (height - 1) + width * 4 > meta->size)
        return;
    cursor.picture = {int(width), int(height), {}};
    for (uint64_t y = 0; y < height; ++y) {
        const uint8_t* pixel = bytes + pixelsAt + y * uint64_t(bitmap.stride);
        for (uint64_t x = 0; x < width; ++x, pixel += 4) {
            const uint32_t red = pixel[isBlueFirst ? 2 : 0], blue = pixel[isBlueFirst ? 0 : 2];
            const uint32_t green = pixel[1], alpha = pixel[3];
            cursor.picture.pixels.push_back(
                plainColour(alpha << 24 | red << 16 | green << 8 | blue));
        }
    }
}

}  // namespace host
