#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "runtime/worker.h"
#include "socket/address.h"

namespace harlen {

// Wakes other machines, one after the other, on a thread of its own.
class Wakeups {
public:
    // Those that are too many are left out, which is logged. Only one thread may call.
    void wake(std::vector<net::Bytes> cards, const std::string& password);

private:
    std::atomic<size_t> m_waiting = 0;
    Worker m_worker{"wakeup"};  // last
};

}  // namespace harlen
