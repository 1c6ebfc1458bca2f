#pragma once

#include <atomic>
#include <chrono>
#include <concepts>
#include <mutex>

#include "host/error.h"

// How everything in the program waits that can't wait for ever.
namespace host {

// Set by another thread to end a call that blocks.
using AbortFlag = std::atomic<bool>;

// How long a call may block. It ends with TimedOut when the limit is reached, and with Cancelled
// within 250 ms after the flag has been set.
struct Wait {
    std::chrono::milliseconds limit{-1};  // 0: not at all, only look; negative: none
    const AbortFlag* abort = nullptr;
};

// A Wait that has begun. Hand it on to the calls that share its time.
class Waiting {
public:
    Waiting(const Wait& wait);

    ErrorCode over() const;                   // TimedOut, Cancelled, or None to go on
    std::chrono::milliseconds slice() const;  // what to sleep at most before asking again
    Wait rest() const;                        // what is left, for a call that takes a Wait

private:
    Wait m_wait;
    std::chrono::microseconds m_start;
};

// Asks again and again whether something is there. `isThere` gets the time for which it may sleep
// meanwhile, 0 when it only has to look.
//
//     return waitUntil(wait, [&](auto slice) { return poll(&file, 1, slice.count()) > 0; });
template <std::predicate<std::chrono::milliseconds> IsThere>
ErrorCode waitUntil(const Waiting& waiting, IsThere isThere) {
    while (!isThere(waiting.slice()))
        if (const ErrorCode over = waiting.over())
            return over;
    return Error::None;
}

// The same for what other threads change and tell by a condition variable. Gives the lock up while
// it sleeps. A thread that can be asked to stop waits with AThread::waitFor().
template <class Condition, class Lock, std::predicate IsTrue>
ErrorCode waitFor(Condition& changed, Lock& lock, const Waiting& waiting, IsTrue isTrue) {
    return waitUntil(waiting, [&](auto slice) { return changed.wait_for(lock, slice, isTrue); });
}

// Takes a timed mutex. The lock doesn't own it when time is up.
template <class Mutex>
std::unique_lock<Mutex> lockWithin(Mutex& mutex, const Waiting& waiting) {
    std::unique_lock lock(mutex, std::defer_lock);
    // By the wall clock: ThreadSanitizer doesn't see locks that are taken by the other.
    waitUntil(waiting, [&](auto slice) {
        return lock.try_lock_until(std::chrono::system_clock::now() + slice);
    });
    return lock;
}

}  // namespace host
