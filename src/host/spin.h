#pragma once

#include <chrono>
#include <concepts>
#include <thread>

namespace host {

// Looks for a moment whether something comes, before the caller sleeps until it does. Between two
// threads that answer each other it comes sooner than a sleeping thread would wake up. Only for a
// wait right after something else has come: an idle thread sleeps at once.
template <std::predicate IsThere>
bool comesAtOnce(IsThere isThere) {
    constexpr std::chrono::microseconds moment(50);
    const auto start = std::chrono::steady_clock::now();
    do {
        if (isThere())
            return true;
        std::this_thread::yield();  // who is to bring it may need this processor
    } while (std::chrono::steady_clock::now() - start < moment);
    return false;
}

}  // namespace host
