#include "runtime/thread_barrier.h"

#include "runtime/clocks.h"
#include "runtime/thread.h"

bool CThreadBarrier::arrive(int milliseconds) {
    std::unique_lock lock(m_mutex);
    if (--m_missing <= 0) {
        m_opened.notify_all();
        return true;
    }
    const AThread& self = AThread::current();
    const clocks::Deadline deadline(milliseconds);
    while (m_missing > 0 && !self.isStopRequested() && !deadline.isPassed())
        m_opened.wait_for(lock, self.stopToken(), deadline.slice(),
                          [this] { return m_missing <= 0; });
    return m_missing <= 0;
}
