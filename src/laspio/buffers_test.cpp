/*
 * Runs the read and write buffers against a stream whose results are given in advance. A test
 * fills m_results with the counts that the next calls return, then compares what the buffers
 * offered, kept and reported. Reading yields only counts, no bytes, while written bytes are
 * collected in m_written.
 */
#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "laspio/stream.h"

namespace {

// Reads and writes what the test says; when that runs out there is nothing to read and no room.
class ScriptedStream : public laspio::Stream {
public:
    ScriptedStream() : Stream(nullptr) {}

    int read(void*, int size) override {
        m_offered = size;
        return next(size);
    }
    int write(const void* data, int size) override {
        const int count = next(size);
        // A failure's -1 must not turn into a huge size_t.
        m_written.append(static_cast<const char*>(data), size_t(std::max(count, 0)));
        return count;
    }

    std::deque<int> m_results;  // as far as the buffer goes
    int m_offered = 0;
    std::string m_written;

private:
    // Uses up one entry per call, cut to the size asked for: 1 << 20 stands for all of it, and -1
    // stays -1, a failure.
    int next(int size) {
        if (m_results.empty())
            return 0;
        const int result = std::min(m_results.front(), size);
        m_results.pop_front();
        return result;
    }
};

laspio::SharedString share(std::string text) {
    return std::make_shared<const std::string>(std::move(text));
}

TEST(ReadBuffer, movesWhatIsLeftOnlyWhenTheRoomRunsOut) {
    // Data is moved when less than 15 percent of 16384 is free, that is 2457.6 bytes: 2384 are too
    // few, 3000 are enough. With nothing consumed there is nothing to gain, and consuming too much
    // empties the buffer and frees all of it.
    const struct {
        int received;
        size_t consumed;
        int offered;
    } cases[] = {
        {14000, 13000, 16384 - 1000},  // 2384 bytes are free behind the data
        {13384, 12384, 3000},
        {16384, 0, 0},
        {14000, 99999, 16384},
    };
    for (const auto& test : cases) {
        ScriptedStream stream;
        laspio::ReadBuffer buffer;
        stream.m_results = {test.received};
        EXPECT_EQ(buffer.fillFrom(stream), test.received);
        buffer.consume(test.consumed);
        buffer.fillFrom(stream);
        EXPECT_EQ(stream.m_offered, test.offered) << test.consumed;
    }
}

TEST(WriteBuffer, goesOnWhereTheSocketStopped) {
    // The fixed seed gives the same sizes in each run.
    std::mt19937 random(1);
    const auto upTo = [&](int limit) { return int(random() % unsigned(limit)); };
    ScriptedStream stream;
    laspio::WriteBuffer buffer;
    std::string expected;
    for (int i = 0; i < 2000; ++i) {
        const auto text =
            share(std::string(size_t(upTo(i % 50 ? 100 : 50000)), char('a' + i % 26)));
        expected += *text;
        buffer.append(text);
        if (i % 3 == 0) {
            stream.m_results = {upTo(20000), upTo(20000)};
            buffer.writeTo(stream, uint64_t(upTo(30000)));
        }
        // Each appended byte is either written or still held, wherever the last write stopped.
        ASSERT_EQ(stream.m_written.size() + buffer.size(), expected.size());
    }
    stream.m_results.assign(expected.size(), 1 << 20);
    buffer.writeTo(stream, expected.size());
    EXPECT_TRUE(buffer.isEmpty());
    EXPECT_EQ(stream.m_written, expected);
}

TEST(WriteBuffer, failsOnlyWhenNothingWasWritten) {
    ScriptedStream stream;
    laspio::WriteBuffer buffer;
    buffer.append(share(std::string(20000, 'x')));
    buffer.append(share(std::string(20000, 'y')));
    stream.m_results = {1 << 20, -1, -1};
    // The x text is sent before the y text fails, so the call reports 20000; the next one fails at
    // once.
    EXPECT_EQ(buffer.writeTo(stream, 1 << 20), 20000);
    EXPECT_EQ(buffer.writeTo(stream, 1 << 20), -1);
    EXPECT_EQ(buffer.size(), 20000u);

    stream.m_results = {1 << 20, 1 << 20};
    EXPECT_EQ(buffer.writeTo(stream, 5), 5);
    // One entry is left: reaching the limit of 5 ended the call without another write.
    EXPECT_EQ(stream.m_results.size(), 1u);
}

}  // namespace
