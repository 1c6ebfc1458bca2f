#pragma once

#include <optional>
#include <utility>

#include "runtime/task.h"

// A call for a queue, with another in its place when it is dropped because the queue ends before:
//
//     queue.enqueue(orWhenDropped([answer] { answer->accept(); }, [answer] { answer->refuse(); }));
template <class Run, class Drop>
Task orWhenDropped(Run run, Drop drop) {
    struct Call {
        Call(Run&& run, Drop&& drop) : m_run(std::move(run)), m_drop(std::move(drop)) {}
        Call(Call&& other) noexcept
            : m_run(std::move(other.m_run)), m_drop(std::exchange(other.m_drop, std::nullopt)) {}
        ~Call() {
            if (m_drop)
                (*m_drop)();
        }
        void operator()() {
            m_drop.reset();
            m_run();
        }

    private:
        Run m_run;
        std::optional<Drop> m_drop;
    };
    return Call(std::move(run), std::move(drop));
}
