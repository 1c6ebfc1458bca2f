#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <utility>

#include "runtime/task.h"

// Tasks in their order. It keeps the room that it has once needed.
class TaskRing {
public:
    bool isEmpty() const { return m_count == 0; }
    size_t size() const { return m_count; }

    void add(Task&& task) {
        if (m_count == m_room)
            grow();
        at(m_count++) = std::move(task);
    }
    Task take() {
        Task task = std::move(at(0));
        ++m_first;
        --m_count;
        return task;
    }

private:
    Task& at(size_t index) { return m_slots[(m_first + index) & (m_room - 1)]; }

    void grow() {
        const size_t room = std::max<size_t>(16, 2 * m_room);
        auto slots = std::make_unique_for_overwrite<Task[]>(room);
        for (size_t i = 0; i < m_count; ++i)
            slots[i] = std::move(at(i));
        m_slots = std::move(slots);
        m_room = room;
        m_first = 0;
    }

    std::unique_ptr<Task[]> m_slots;
    size_t m_room = 0;  // a power of two, so that the index wraps by a mask
    size_t m_first = 0;
    size_t m_count = 0;
};
