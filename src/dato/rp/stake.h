#pragma once

#include <mutex>

namespace dato::rp {

// What an RPC client or server shares with all that calls back into it and may outlive it. Whoever
// has the mutex can use the owner, or finds it gone:
//
//     const std::lock_guard lock(m_stake->mutex);
//     if (m_stake->owner)
//         m_stake->owner->unsubscribe(...);
//
// A thread may lock again what it holds. Call nobody's handlers with it, and wait for none.
template <class T>
struct Stake {
    explicit Stake(T& protectedObject) : owner(&protectedObject) {}

    std::recursive_timed_mutex mutex;
    T* owner;  // null once it is destroyed
};

}  // namespace dato::rp
