/*
 * Feeds VideoStream's two static readers with SPA structures built in memory, so neither a desktop
 * nor a running stream is needed. A Buffer starts out as a valid sample whose sizes fit to the
 * byte. The tests change single numbers in it and look at what the readers still take.
 */
#include "host/desktop/video_stream.h"

#include <gmock/gmock.h>
#include <spa/buffer/buffer.h>
#include <spa/param/video/raw.h>

#include <array>
#include <cstring>

namespace {

using host::VideoStream;
using testing::ElementsAre;

// A picture of 2 x 2 pixels, and a pointer of 2 x 1.
struct Buffer {
    // The parts must lie directly behind each other, as the offsets count from the start of the
    // struct that holds them: bitmap_offset from the cursor, offset from the bitmap.
    struct Meta {
        spa_meta_cursor cursor{.id = 1,
                               .flags = 0,
                               .position = {30, 40},
                               .hotspot = {1, 0},
                               .bitmap_offset = sizeof(spa_meta_cursor)};
        spa_meta_bitmap bitmap{.format = SPA_VIDEO_FORMAT_RGBA,
                               .size = {2, 1},
                               .stride = 8,
                               .offset = sizeof(spa_meta_bitmap)};
        std::array<uint8_t, 8> pixels = {0x80, 0x40, 0, 0x80, 1, 2, 3, 0xFF};
    } shown;
    std::vector<uint8_t> pixels = std::vector<uint8_t>(24);
    spa_chunk chunk{.offset = 4, .size = 20, .stride = 12, .flags = 0};
    // Points into the same Buffer, as meta and whole do. A copy would still refer to the original,
    // so the tests change theirs in place.
    spa_data data{.type = SPA_DATA_MemPtr,
                  .flags = 0,
                  .fd = -1,
                  .mapoffset = 0,
                  .maxsize = 24,
                  .data = pixels.data(),
                  .chunk = &chunk};
    spa_meta meta{.type = SPA_META_Cursor, .size = sizeof shown, .data = &shown};
    spa_buffer whole{.n_metas = 1, .n_datas = 1, .metas = &meta, .datas = &data};
};

TEST(VideoStream, BelievesNoBufferThatIsTooSmall) {
    Buffer buffer;
    const auto isTaken = [&](int width, int height) {
        return VideoStream::pictureIn(buffer.whole, width, height).has_value();
    };
    // Just fits: the second row starts at 12 and takes 2 x 4 bytes, so it ends at 20, the size of
    // the chunk.
    ASSERT_TRUE(isTaken(2, 2));
    EXPECT_EQ(VideoStream::pictureIn(buffer.whole, 2, 2)->rows, buffer.pixels.data() + 4);
    EXPECT_FALSE(isTaken(3, 2));
    EXPECT_FALSE(isTaken(2, 3));
    buffer.chunk.stride = -12;
    EXPECT_FALSE(isTaken(2, 2));
    // In 32 bits this offset plus 20 wraps round to 4, which would seem to lie within the 24
    // bytes.
    buffer.chunk = {.offset = 0xFFFFFFF0, .size = 20, .stride = 12, .flags = 0};
    EXPECT_FALSE(isTaken(2, 2));
    buffer.chunk = {.offset = 4, .size = 0, .stride = 12, .flags = 0};  // only the pointer
    EXPECT_FALSE(isTaken(2, 2));
}

TEST(VideoStream, FollowsThePointer) {
    Buffer buffer;
    VideoStream::Pointer pointer;
    VideoStream::readPointer(buffer.whole, pointer);
    EXPECT_TRUE(pointer.isVisible);
    EXPECT_EQ(pointer.x, 30);
    EXPECT_EQ(pointer.cursor.hotX, 1);
    // The source is premultiplied: 0x80 and 0x40 at an alpha of 0x80 become 0xFF and 0x80.
    EXPECT_THAT(pointer.cursor.picture.pixels, ElementsAre(0x80FF8000, 0xFF010203));

    // It has moved, and looks as before.
    buffer.shown.cursor.position.x = 31;
    // 0 says that no bitmap comes along, so the known cursor stays. Of the two reads only the
    // first finds a change.
    buffer.shown.cursor.bitmap_offset = 0;
    VideoStream::readPointer(buffer.whole, pointer);
    VideoStream::readPointer(buffer.whole, pointer);
    EXPECT_EQ(pointer.changes, 2);
    EXPECT_EQ(pointer.x, 31);
    EXPECT_EQ(pointer.cursor.id, 1);

    buffer.shown.cursor.id = 0;
    VideoStream::readPointer(buffer.whole, pointer);
    EXPECT_FALSE(pointer.isVisible);
}

TEST(VideoStream, LeavesOutCursorsThatReachBeyondTheBuffer) {
    const auto sizeWith = [](auto change) {
        Buffer buffer;
        change(buffer.shown);
        VideoStream::Pointer pointer;
        VideoStream::readPointer(buffer.whole, pointer);
        return pointer.cursor.picture.pixels.size();
    };
    using Meta = Buffer::Meta;
    EXPECT_EQ(sizeWith([](Meta&) {}), 2);
    EXPECT_EQ(sizeWith([](Meta& meta) { meta.bitmap.size.height = 2; }), 0);
    // In 32 bits 0x40000001 x 4 wraps to 4, which would seem to fit into the stride of 8.
    EXPECT_EQ(sizeWith([](Meta& meta) { meta.bitmap.size.width = 0x40000001; }), 0);
    EXPECT_EQ(sizeWith([](Meta& meta) { meta.bitmap.stride = -8; }), 0);
    EXPECT_EQ(sizeWith([](Meta& meta) { meta.bitmap.offset = 0xFFFFFFFF; }), 0);
    EXPECT_EQ(sizeWith([](Meta& meta) { meta.cursor.bitmap_offset = 0xFFFFFFFF; }), 0);
}

}  // namespace
