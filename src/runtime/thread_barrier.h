#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "host/wait.h"

// Holds threads until all that are expected have arrived. It opens once.
class CThreadBarrier {
public:
    explicit CThreadBarrier(int64_t count) : m_missing(count) {}

    // Waits for the others. False when the wait is over or the calling thread is asked to stop
    // first.
    bool arrive(const host::Wait& wait = {});

private:
    std::mutex m_mutex;
    std::condition_variable_any m_opened;
    int64_t m_missing;
};
