/*
 * Implements the mutex, its condition and the reader-writer lock. A CMutex with a name passes each
 * call to its named mutex, and one without a name uses the recursive mutex of its own.
 */
#include "runtime/mutex.h"

#include "host/named_lock.h"
#include "runtime/clocks.h"

CMutex::CMutex() = default;
CMutex::CMutex(std::string_view name) : m_named(std::make_unique<host::NamedMutex>(name)) {}
CMutex::~CMutex() = default;

bool CMutex::lock(int timeout) {
    if (m_named)
        return m_named->lock({std::chrono::milliseconds(timeout)});
    if (timeout < 0) {
        m_mutex.lock();
        return true;
    }
    // Not try_lock_for(): ThreadSanitizer misses a lock that is taken by the steady clock.
    const clocks::Deadline deadline(timeout);
    // The deadline is looked at only after a failed try, so a timeout of 0 still tries once.
    while (!m_mutex.try_lock_until(std::chrono::system_clock::now() + deadline.slice()))
        if (deadline.isPassed())
            return false;
    return true;
}

void CMutex::unlock() {
    m_named ? m_named->unlock() : m_mutex.unlock();
}

bool CCondition::wait(CMutex& mutex, int milliseconds) {
    return m_condition.wait_for(mutex, clocks::Deadline(milliseconds).slice()) ==
           std::cv_status::no_timeout;
}

bool CRWMutex::lock(bool write, bool blocking) {
    // Only the writer itself stores its id here, so no other thread can find its own id by chance.
    if (isWriter()) {
        ++m_depth;
        return true;
    }
    if (!write) {
        if (!blocking)
            return m_mutex.try_lock_shared();
        m_mutex.lock_shared();
        return true;
    }
    if (blocking)
        m_mutex.lock();
    else if (!m_mutex.try_lock())
        return false;
    m_writer = std::this_thread::get_id();
    m_depth = 1;
    return true;
}

void CRWMutex::unlock() {
    if (!isWriter()) {
        m_mutex.unlock_shared();
    } else if (--m_depth == 0) {
        // Cleared before the mutex is released: afterwards the next writer may have stored its id
        // already, and this would wipe it out.
        m_writer = std::thread::id();
        m_mutex.unlock();
    }
}
