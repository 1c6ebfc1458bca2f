#include "runtime/worker.h"

bool Worker::perform(Task task, int mostTasks) {
    if (m_tasks >= mostTasks)
        return false;
    ++m_tasks;
    m_queue.enqueue([this, task = std::move(task)]() mutable {
        runLogged(task);
        --m_tasks;
    });
    if (!m_thread.isRunning())
        m_thread.start(m_name, [this] { m_queue.exec(); });
    return true;
}
