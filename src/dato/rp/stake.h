#pragma once

#include "runtime/mutex.h"

namespace dato::detail {

// What an RPC client or server shares with all that calls back into it and may outlive it. Who has
// the mutex can use the owner, or finds it gone:
//
//     const CMutexLocker lock(m_stake->mutex);
//     if (m_stake->owner)
//         m_stake->owner->unsubscribe(...);
//
// A thread may lock again what it holds. Call nobody's handlers with it, and wait for none.
template <class T>
struct Stake {
    explicit Stake(T& protectedObject) : owner(&protectedObject) {}

    CMutex mutex;
    T* owner;  // null once it is destroyed
};

}  // namespace dato::detail
