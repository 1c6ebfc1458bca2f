#pragma once

#include <condition_variable>
#include <cstdint>
#include <limits>
#include <memory>
#include <mutex>

namespace dato::io {

// A local user who sends the service messages. However often he connects, he has one share of its
// memory and of its log. For any thread.
class Sender {
public:
    // Waits until that much of what he sends may be kept. False when the thread is asked to stop.
    bool waitForRoom(size_t bytes);
    // It has been handled.
    void giveBack(size_t bytes);

    // Whether the log has room for a line about what he has done wrong: for ten at once, and for
    // one more a minute.
    bool mayFillLog();

    // Each of his calls that is under way on a thread of its own shares this, which counts them.
    const std::shared_ptr<void> callsElsewhere = std::make_shared<char>();

private:
    std::mutex m_mutex;
    std::condition_variable_any m_handled;
    size_t m_unhandled = 0;  // bytes
    // The second, by clocks::monotonicSeconds(), up to which his lines have used up the log.
    int64_t m_logFilledTo = std::numeric_limits<int64_t>::min();
};

}  // namespace dato::io
