/*
 * Keeps a thread's record in a thread-local shared pointer and runs threads that belong to an
 * object. CThread::start() makes the record and shares it with the new thread: stop requests go in
 * through it, and news of the end comes out. CThread::wait() waits for that end, which may take
 * too long, and joins only afterwards. A thread started elsewhere gets its record when it first
 * calls AThread::current().
 */
#include "runtime/thread.h"

#include <cstdlib>
#include <exception>
#include <stdexcept>

#include "host/crash.h"
#include "host/thread.h"
#include "host/user.h"
#include "log/log.h"
#include "runtime/clocks.h"

namespace {

thread_local std::shared_ptr<AThread> currentThread;

}  // namespace

void runLogged(Task& call) {
    try {
        call();
    } catch (const std::exception& error) {
        LOG(UTIL, ERROR) << "exception in thread '" << AThread::currentName()
                         << "': " << error.what();
    } catch (...) {
        LOG(UTIL, ERROR) << "exception in thread '" << AThread::currentName() << "': unknown";
    }
}

AThread& AThread::current() {
    if (!currentThread)
        currentThread = std::make_shared<AThread>();
    return *currentThread;
}

std::string AThread::currentName() {
    return current().getName();
}

void AThread::setCurrentName(std::string_view name) {
    current().setName(name);
    host::nameThread(name);
}

bool interruptibleSleep(std::chrono::milliseconds time) {
    std::mutex mutex;
    std::condition_variable_any nothing;
    std::unique_lock lock(mutex);
    // The predicate stays false, so a full sleep shows as TimedOut; a stop request gives another
    // result.
    return AThread::waitFor(nothing, lock, {{time}}, [] { return false; }) == host::Error::TimedOut;
}

void AThread::initMainThread() {
    // The system isn't told: its name of the first thread is that of the process.
    current().setName("main");
    std::srand(static_cast<unsigned>(clocks::wallMilliseconds()));
}

// Only for the calling thread's own.
void AThread::setName(std::string_view name) {
    const std::lock_guard lock(m_mutex);
    m_name = name;
    tavlo::nameThread(name);
}

std::string AThread::getName() const {
    const std::lock_guard lock(m_mutex);
    return m_name;
}

void AThread::requestStop() {
    const auto alive = shared_from_this();  // the thread may end as soon as it sees the flag
    // The flag comes before the wake-up: a waiter in waitFor() reads it to tell a stop from a
    // slice that has merely passed.
    m_stop = true;
    m_stopSource.request_stop();
}

void AThread::end() {
    // Without the lock, a waiter that has just checked m_running could miss the notification.
    const std::lock_guard lock(m_mutex);
    m_running = false;
    m_ended.notify_all();
}

bool AThread::waitForEnd(const host::Wait& wait) {
    std::unique_lock lock(m_mutex);
    return !host::waitFor(m_ended, lock, wait, [this] { return !m_running; });
}

CThread::~CThread() {
    requestStop();
    if (!wait())
        abandon();
}

void CThread::start(std::string_view name, Task body, size_t stackSize) {
    const std::lock_guard lock(m_mutex);
    if (m_self && m_self->isRunning())
        throw std::runtime_error("CThread::start -- thread is already started");
    // The last thread is past end() but perhaps not joined yet.
    if (m_thread.joinable())
        m_thread.join();

    auto self = std::make_shared<AThread>();
    auto main = [self, name = std::string(name), body = std::move(body)]() mutable {
        // Comes first, or current() would make a second record that the owner doesn't know.
        currentThread = self;
        host::actForProcess();
        host::prepareThreadForCrash();
        if (!name.empty())
            AThread::setCurrentName(name);
        runLogged(body);
        // The captures die before end() reports, so whoever waited may destroy what they refer to.
        body = {};
        self->end();
    };
    m_thread = host::Thread(std::move(main), stackSize);
    // Set last: if the system gives no thread, the old record stays.
    m_self = std::move(self);
}

void CThread::requestStop() {
    if (const auto thread = self())
        thread->requestStop();
}

bool CThread::wait(const host::Wait& wait) {
    const auto thread = self();
    if (!thread)
        return true;
    // A thread that waited for its own end would never get there.
    if (thread.get() == &AThread::current() || !thread->waitForEnd(wait))
        return false;
    const std::lock_guard lock(m_mutex);
    // While the lock was free, another caller may have joined the thread or started the next.
    if (m_self == thread && m_thread.joinable())
        m_thread.join();
    return true;
}

bool CThread::isRunning() const {
    const auto thread = self();
    return thread && thread->isRunning();
}

void CThread::abandon() {
    const std::lock_guard lock(m_mutex);
    if (m_thread.joinable())
        m_thread.detach();
    m_self.reset();
}

std::shared_ptr<AThread> CThread::self() const {
    const std::lock_guard lock(m_mutex);
    return m_self;
}
