#pragma once

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <mutex>
#include <string>
#include <utility>

#include "log/share.h"

namespace dato::io {

// A local user who sends the service messages. However often he connects, he has one share of its
// memory and of its log. For any thread.
class Sender {
public:
    explicit Sender(std::string name) : user(std::move(name)), log(user) {}

    const std::string user;  // as host::userId() writes him

    // Waits until that much of what he sends may be kept. False when the thread is asked to stop.
    bool waitForRoom(size_t bytes);
    // It has been handled.
    void giveBack(size_t bytes);

    // For whatever is logged while something is done for him.
    tavlo::Share log;

    // Whether he may change something for everybody: ten times at once, and once more every ten
    // seconds.
    bool mayAct();

    // His calls that are under way on threads of their own.
    std::atomic<int> callsElsewhere = 0;

private:
    std::mutex m_mutex;
    std::condition_variable_any m_handled;
    size_t m_unhandled = 0;  // bytes
    int64_t m_actedUntil =
        std::numeric_limits<int64_t>::min();  // the second up to which he has used up what he may
};

}  // namespace dato::io
