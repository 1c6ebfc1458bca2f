#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string_view>
#include <thread>

namespace host {
class NamedMutex;
}

// Locks that a thread may take again while it holds them. Code that locks for a few lines and
// calls nothing uses std::mutex.
class AMutex {
public:
    virtual ~AMutex() = default;
    // Milliseconds; negative: without limit.
    virtual bool lock(int timeout = -1) = 0;
    virtual void unlock() = 0;
};

// With a name it also excludes the user's other processes that give it the same name.
class CMutex : public AMutex {
public:
    CMutex();
    explicit CMutex(std::string_view name);
    ~CMutex() override;

    bool lock(int timeout = -1) override;
    void unlock() override;

private:
    std::recursive_timed_mutex m_mutex;
    std::unique_ptr<host::NamedMutex> m_named;  // used instead, when there is a name
};

// Always waits without limit.
class CFastMutex : public AMutex {
public:
    bool lock(int = -1) override {
        m_mutex.lock();
        return true;
    }
    void unlock() override { m_mutex.unlock(); }

private:
    std::recursive_mutex m_mutex;
};

// Holds a mutex for a scope, if it got it in time.
class CMutexLocker {
public:
    explicit CMutexLocker(AMutex& mutex, int timeout = -1)
        : m_mutex(mutex), m_locked(mutex.lock(timeout)) {}
    ~CMutexLocker() {
        if (m_locked)
            m_mutex.unlock();
    }
    CMutexLocker(const CMutexLocker&) = delete;
    CMutexLocker& operator=(const CMutexLocker&) = delete;

    bool isLocked() const { return m_locked; }

private:
    AMutex& m_mutex;
    bool m_locked;
};

// Something that threads wait for while they hold a CMutex, once.
class CCondition {
public:
    // Gives the mutex up meanwhile. False when nothing came in time; never waits longer than
    // 250 ms, so that the caller looks at its flags.
    bool wait(CMutex& mutex, int milliseconds = -1);
    void notifyOne() { m_condition.notify_one(); }
    void notifyAll() { m_condition.notify_all(); }

private:
    std::condition_variable_any m_condition;
};

// Many readers or one writer. The writer may lock again, for writing and for reading; a reader
// may not.
class CRWMutex {
public:
    bool lock(bool write, bool blocking = true);
    void unlock();

private:
    bool isWriter() const { return m_writer == std::this_thread::get_id(); }

    std::shared_mutex m_mutex;
    std::atomic<std::thread::id> m_writer;
    int m_depth = 0;  // of the writer's locks
};

class CRWMutexLocker {
public:
    explicit CRWMutexLocker(CRWMutex& mutex, bool write, bool blocking = true)
        : m_mutex(mutex), m_locked(mutex.lock(write, blocking)) {}
    ~CRWMutexLocker() {
        if (m_locked)
            m_mutex.unlock();
    }
    CRWMutexLocker(const CRWMutexLocker&) = delete;
    CRWMutexLocker& operator=(const CRWMutexLocker&) = delete;

    bool isLocked() const { return m_locked; }

private:
    CRWMutex& m_mutex;
    bool m_locked;
};
