#include "capture/pixels/buffer.h"

#include <gtest/gtest.h>

#include <thread>

namespace nspw {
namespace {

TEST(Buffer, sharesItsBytesUntilItWantsItsOwn) {
    Buffer buffer;
    {
        Buffer other;
        other.allocate(4);
        other.fill(1);
        buffer.assign(other, 1);
        EXPECT_EQ(buffer.size(), 3U);
        other.fill(2);
    }
    EXPECT_EQ(buffer.data()[2], 2);

    uint8_t bytes[] = {5, 6, 7};
    buffer.borrow(bytes, sizeof bytes);
    buffer.makeOwned();
    bytes[0] = 0;
    EXPECT_EQ(buffer.data()[0], 5);
}

TEST(Buffer, copiesWhatBothHave) {
    Buffer buffer, small;
    buffer.allocate(8);
    small.allocate(3);
    buffer.fill(9);
    EXPECT_EQ(small.copyFrom(buffer), 3U);
    EXPECT_EQ(buffer.copyFrom(Buffer()), 0U);

    uint8_t target[8] = {};
    EXPECT_EQ(buffer.copyTo(target, 2), 2U);
    EXPECT_EQ(target[2], 0);
    EXPECT_EQ(buffer.copyTo(target, 0), 8U);
    EXPECT_EQ(buffer.copyTo(target, 100), 8U);

    buffer.truncate(100);
    EXPECT_EQ(buffer.size(), 8U);
    buffer.truncate(2);
    EXPECT_EQ(buffer.size(), 2U);
}

// Fails by hanging, or under the thread sanitizer.
TEST(Buffer, canBeCopiedBothWaysAtOnceWhileItChanges) {
    Buffer one, other;
    const auto work = [](Buffer& from, Buffer& to) {
        for (uint32_t i = 0; i < 2000; ++i) {
            from.allocate(i % 50);
            to.copyFrom(from);
            if (i % 10 == 0)
                to.assign(from);
        }
    };
    std::thread thread(work, std::ref(one), std::ref(other));
    work(other, one);
    thread.join();
}

}  // namespace
}  // namespace nspw
