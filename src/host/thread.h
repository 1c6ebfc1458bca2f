#pragma once

#include <pthread.h>

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

// What the system knows of a thread; runtime/thread.h has the threads themselves.
namespace host {

// Names the calling thread for debuggers and `ps`. The system keeps 15 bytes, AThread the whole.
void nameThread(std::string_view name);

// The calling thread's number, unique on the machine while the thread lives.
uint32_t threadId();

// Like std::thread, whose stacks are all of one size. 0: that size. A stack gets what the system
// needs at least. The constructor throws std::system_error when there is no thread to be had.
class Thread {
public:
    Thread() = default;
    template <std::invocable Body>
    Thread(Body body, size_t stackSize) {
        auto held = std::make_unique<Body>(std::move(body));
        start(
            [](void* own) -> void* {
                (*std::unique_ptr<Body>(static_cast<Body*>(own)))();
                return nullptr;
            },
            held.get(), stackSize);
        held.release();
    }
    Thread(Thread&& other) noexcept : m_thread(std::exchange(other.m_thread, std::nullopt)) {}
    Thread& operator=(Thread&& other) noexcept {
        std::swap(m_thread, other.m_thread);
        return *this;
    }

    bool joinable() const { return m_thread.has_value(); }
    void join() { pthread_join(*std::exchange(m_thread, std::nullopt), nullptr); }
    void detach() { pthread_detach(*std::exchange(m_thread, std::nullopt)); }

private:
    void start(void* (*body)(void*), void* argument, size_t stackSize);

    std::optional<pthread_t> m_thread;
};

}  // namespace host
