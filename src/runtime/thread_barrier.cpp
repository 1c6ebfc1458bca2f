/*
 * Each arrival lowers the count, also one that then gives up; at zero or below, threads pass.
 */
#include "runtime/thread_barrier.h"

#include "runtime/thread.h"

bool CThreadBarrier::arrive(const host::Wait& wait) {
    std::unique_lock lock(m_mutex);
    if (--m_missing <= 0) {
        m_opened.notify_all();
        return true;
    }
    return !AThread::waitFor(m_opened, lock, wait, [this] { return m_missing <= 0; });
}
