/*
 * Tests the shared, encrypted buffer: taking bytes over, changing its size, moving between levels,
 * losing the key and reading from several threads. Contents are read through a ClearTextScope, and
 * the level is often checked afterwards, since a scope has to put back the one it found. A buffer
 * made from bytes starts at level 1, one made empty starts clear.
 */
#include "security/secure_buffer.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <stdexcept>
#include <thread>
#include <vector>

#include "host/testing.h"

namespace {

using Scope = SecureBuffer::ClearTextScope;

// The text comes by value, so fromBytes zeroes this copy and not the caller's string.
SecureBuffer bufferOf(std::string text) {
    return SecureBuffer::fromBytes(text.data(), text.size());
}

TEST(SecureBuffer, takesATextOver) {
    std::string text = "abc";
    const SecureBuffer buffer = SecureBuffer::fromString(text);
    EXPECT_EQ(text, std::string(3, '\0'));
    EXPECT_EQ(buffer.size(), 4u);
    EXPECT_EQ(buffer.protectionLevel(), 1);
    EXPECT_EQ(buffer.data(), nullptr);
    {
        const Scope outer(buffer);
        {
            // It finds level 0 and leaves it so. If it protected the buffer on closing, the outer
            // scope would have nothing to read below.
            const Scope inner(buffer);
        }
        EXPECT_EQ(outer.bytes(), std::string("abc\0", 4));
    }
    EXPECT_EQ(buffer.protectionLevel(), 1);
}

TEST(SecureBuffer, everyLengthIsProtected) {
    // Goes past 16 and 32, where rounding up starts another block.
    for (size_t length = 1; length <= 33; ++length) {
        const SecureBuffer buffer = bufferOf(std::string(length, 'x'));
        EXPECT_EQ(buffer.protectionLevel(), 1) << length;
        EXPECT_EQ(Scope(buffer).bytes(), std::string(length, 'x'));
    }
}

TEST(SecureBuffer, keepsContentAndProtectionWhenItsSizeChanges) {
    SecureBuffer buffer = bufferOf("0123456789");
    // Cuts off 56789, which must not come back when the buffer grows.
    buffer.resize(5);
    buffer.resize(20);
    EXPECT_EQ(Scope(buffer).bytes(), "01234" + std::string(15, '\0'));
    buffer.resize(5);
    buffer.append("abc", 3);
    EXPECT_EQ(buffer.protectionLevel(), 1);
    EXPECT_EQ(Scope(buffer).bytes(), "01234abc");

    EXPECT_THROW(buffer.at(0), std::out_of_range) << "protected";
    {
        const Scope clear(buffer);
        EXPECT_EQ(*buffer.at(7), 'c');
        EXPECT_EQ(buffer.at(8), buffer.data() + 8);
        EXPECT_THROW(buffer.at(9), std::out_of_range);
    }

    // One more than the greatest length. It is refused before decryption, so content and level
    // stay.
    EXPECT_THROW(buffer.resize(0xFFFFFFF1), std::out_of_range);
    EXPECT_THROW(buffer.append("", SIZE_MAX), std::out_of_range);
    EXPECT_EQ(buffer.protectionLevel(), 1);
    EXPECT_EQ(Scope(buffer).bytes(), "01234abc");
}

TEST(SecureBuffer, remembersItsLevel) {
    host::TestHost machine;
    SecureBuffer buffer;
    EXPECT_FALSE(buffer.protect(1));
    buffer.append("abcde", 5);
    EXPECT_EQ(buffer.protectionLevel(), 0);
    for (const int32_t level : {1, 2, 3}) {
        EXPECT_TRUE(buffer.protect(level));
        // The second call finds the level reached and must not encrypt twice.
        EXPECT_TRUE(buffer.protect(level));
        EXPECT_EQ(Scope(buffer).bytes(), "abcde");
        EXPECT_EQ(buffer.protectionLevel(), level);
    }
    EXPECT_FALSE(buffer.protect(0));
    EXPECT_EQ(buffer.protectionLevel(), 0);
    EXPECT_TRUE(buffer.protect());
    EXPECT_EQ(buffer.protectionLevel(), 3);

    // Emptied by resize, the buffer keeps level 3 for the next protect(); clear() below drops it,
    // and protect() starts at 1 again.
    buffer.resize(0);
    buffer.resize(10);
    EXPECT_TRUE(buffer.protect());
    EXPECT_EQ(buffer.protectionLevel(), 3);
    buffer.clear();
    buffer.resize(10);
    EXPECT_TRUE(buffer.protect());
    EXPECT_EQ(buffer.protectionLevel(), 1);
}

TEST(SecureBuffer, bytesWhoseKeyIsLostAreNotHandedOut) {
    host::TestHost machine;
    const SecureBuffer buffer = bufferOf("secret");
    ASSERT_TRUE(buffer.protect(3));
    // Level 3 depends on this key file, so emptying it makes decryption fail.
    std::filesystem::resize_file(machine.path() + "machine.key", 0);
    EXPECT_THROW(Scope{buffer}, std::runtime_error);
    // The copy shares the bytes of the const buffer. resize throws before it swaps the block, so
    // the size stays 6.
    EXPECT_THROW(SecureBuffer(buffer).resize(100), std::runtime_error);
    EXPECT_EQ(buffer.size(), 6u);
}

TEST(SecureBuffer, threadsReadItTogether) {
    const SecureBuffer buffer = bufferOf("one password for ten proxies");
    std::vector<std::thread> threads;
    for (int i = 0; i < 10; ++i)
        threads.emplace_back([buffer] {
            for (int round = 0; round < 300; ++round) {
                // The lock lasts as long as the scope, so no thread protects the bytes while
                // another compares them.
                const Scope clear(buffer);
                ASSERT_EQ(clear.bytes(), "one password for ten proxies");
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(buffer.protectionLevel(), 1);
}

}  // namespace
