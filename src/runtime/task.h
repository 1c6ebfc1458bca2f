#pragma once

#include <concepts>
#include <cstddef>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

// A call to make once or more, somewhere else or later: what event queues hold.
//
// Unlike std::function it can't be copied, so that what it captures needn't be either. Captures
// of up to 56 bytes lie inside it; it fills one cache line.
class Task {
public:
    Task() = default;
    template <class Callable>
        requires(!std::same_as<std::decay_t<Callable>, Task> &&
                 std::invocable<std::decay_t<Callable>&>)
    Task(Callable&& callable) {
        using Held = std::decay_t<Callable>;
        if constexpr (fits<Held>) {
            new (m_captures) Held(std::forward<Callable>(callable));
            m_kind = &kindOf<Held>;
        } else {
            *this = [held = std::make_unique<Held>(std::forward<Callable>(callable))] {
                (*held)();
            };
        }
    }
    Task(Task&& other) noexcept { take(other); }
    Task& operator=(Task&& other) noexcept {
        if (this != &other) {
            destroy();
            take(other);
        }
        return *this;
    }
    ~Task() { destroy(); }

    explicit operator bool() const { return m_kind != nullptr; }
    // Not for an empty one.
    void operator()() { m_kind->call(m_captures); }

private:
    struct Kind {
        void (*call)(void* captures);
        void (*move)(void* from, void* to) noexcept;
        void (*destroy)(void* captures) noexcept;
    };

    static constexpr size_t room = 56;

    template <class Held>
    static constexpr bool fits = sizeof(Held) <= room && alignof(Held) <= alignof(void*) &&
                                 std::is_nothrow_move_constructible_v<Held>;

    template <class Held>
    static constexpr Kind kindOf = {
        [](void* captures) { (*static_cast<Held*>(captures))(); },
        [](void* from, void* to) noexcept {
            new (to) Held(std::move(*static_cast<Held*>(from)));
            static_cast<Held*>(from)->~Held();
        },
        [](void* captures) noexcept { static_cast<Held*>(captures)->~Held(); },
    };

    void take(Task& other) noexcept {
        m_kind = std::exchange(other.m_kind, nullptr);
        if (m_kind)
            m_kind->move(other.m_captures, m_captures);
    }
    void destroy() noexcept {
        if (m_kind)
            std::exchange(m_kind, nullptr)->destroy(m_captures);
    }

    const Kind* m_kind = nullptr;
    alignas(void*) std::byte m_captures[room];
};
